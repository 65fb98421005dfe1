/** What the tools ask of the skill store, which lies above them. */
import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';

export interface SkillReader {
  list(): Promise<InstalledSkill[]>;
  /** Fails for an id that leads out of the store. */
  describe(skillId: string): Promise<InstalledSkill | null>;
  view(skillId: string, file?: string): Promise<string | null>;
}

export interface SkillInstalls {
  installFromLink(link: string): Promise<SkillInstallResult>;
  installFromPath(path: string): Promise<SkillInstallResult>;
}

export interface SkillInstallResult {
  installed: InstalledSkill[];
  /** The name of each folder that failed, with the reason. */
  skipped: string[];
}
