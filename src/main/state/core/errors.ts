import { DomainError } from '../../domainError.ts';

export class SquadError extends DomainError {}
export class MaestroError extends SquadError {}
export class SettingsError extends SquadError {}
export class PaneError extends SquadError {}
export class BoardError extends DomainError {}
export class SkillReviewError extends DomainError {}
export class PluginError extends DomainError {}
