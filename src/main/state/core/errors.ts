import { DomainError } from '../../common/domainError.ts';

export class SquadError extends DomainError {}
export class MaestroError extends SquadError {}
export class SettingsError extends SquadError {}
export class PaneError extends SquadError {}
export class BoardError extends DomainError {}
export class SkillReviewError extends DomainError {}
export class PluginError extends DomainError {}
export class BotError extends DomainError {}

export class WebSessionError extends DomainError {
  /** What a bot should do now, in place of the usual advice for the code. */
  readonly next: string | undefined;

  constructor(code: string, message: string, next?: string) {
    super(code, message);
    this.next = next;
  }
}
