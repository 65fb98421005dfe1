import { DomainError } from '../common/domainError.ts';

/** A failure of the phone link. Its code and message reach whoever has asked: the phone, or the window. */
export class RemoteError extends DomainError {}
