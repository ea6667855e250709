/** A calendar service answered with a status that is no success. */
export class HttpFailure extends Error {
  override readonly name = 'HttpFailure';

  constructor(
    readonly status: number,
    /** The short error code of the answer's body. */
    readonly code?: string,
  ) {
    super(code ? `HTTP ${status} (${code})` : `HTTP ${status}`);
  }
}

/** The sign-in of a connected calendar is gone, and only the person can renew it. */
export class ReconnectNeeded extends Error {
  override readonly name = 'ReconnectNeeded';

  constructor(label = 'The calendar') {
    super(`${label} sign-in expired. Connect again.`);
  }
}
