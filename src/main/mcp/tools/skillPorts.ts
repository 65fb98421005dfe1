/** What the tools ask of the skill store, which lies above them. */
import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';

export interface SkillReader {
  list(): Promise<InstalledSkill[]>;
  /** Fails for an id that leads out of the store. */
  describe(skillId: string): Promise<InstalledSkill | null>;
  view(skillId: string, file?: string): Promise<string | null>;
}

/** Which skills of a source are wanted; without a choice all. */
export interface SkillChoice {
  /** A single one, by its id or name; '' where only the source was named. It fails when it can't be installed. */
  one?: string | undefined;
  /** Just these ids, now also in the place of other skills: the person has said so. */
  replace?: readonly string[] | undefined;
}

export interface SkillInstalls {
  installFromLink(link: string, choice?: SkillChoice): Promise<SkillInstallResult>;
  installFromPath(path: string, choice?: SkillChoice): Promise<SkillInstallResult>;
}

export interface SkillInstallResult {
  installed: InstalledSkill[];
  /** The ids of those among them that took the place of an older one. */
  replaced: string[];
  /** What was there before under the id of a new one, and stays. */
  left: Pick<InstalledSkill, 'id' | 'name'>[];
  /** The name of each folder that failed, with the reason. */
  skipped: string[];
}
