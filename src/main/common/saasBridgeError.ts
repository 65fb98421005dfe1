import { DomainError } from './domainError.ts';

/** What a companion on the web or the phone is told when its request fails, with the HTTP status for it. */
export class SaasBridgeError extends DomainError {
  readonly status: number;

  constructor(status: number, code: string, message: string) {
    super(code, message);
    this.status = status;
  }
}
