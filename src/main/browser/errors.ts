import { DomainError } from '../domainError.ts';

export class BrowserAnnotateError extends DomainError {}
