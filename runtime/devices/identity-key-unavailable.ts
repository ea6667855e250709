/** This PC's key can be neither opened nor replaced, so the runtime cannot start. */
export class IdentityKeyUnavailable extends Error {
  override readonly name = 'IdentityKeyUnavailable';
  /** The data folder belongs to the other kind of runtime. */
  readonly wrongHost: boolean;
  /** Other devices know this PC by a key that is gone: only the person may give it a new one. */
  readonly isLost: boolean;

  constructor({
    wrongHost = false,
    isLost = false,
    ...options
  }: { wrongHost?: boolean; isLost?: boolean } & ErrorOptions = {}) {
    super(
      wrongHost
        ? 'The desktop app and the headless runtime use different secure storage. Open this profile with the runtime that created it; use a separate data folder for the other one.'
        : 'The device identity key is not available in system secure storage.',
      options,
    );
    this.wrongHost = wrongHost;
    this.isLost = isLost;
  }
}
