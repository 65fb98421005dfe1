import { DomainError } from '../common/domainError.ts';

export class BrowserAnnotateError extends DomainError {}
