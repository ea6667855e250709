/** This PC's key can be neither opened nor replaced, so the runtime cannot start. */
export class IdentityKeyUnavailable extends Error {
  override readonly name = 'IdentityKeyUnavailable';
  /** The data folder belongs to the other kind of runtime. */
  readonly wrongHost: boolean;

  constructor({ wrongHost = false, ...options }: { wrongHost?: boolean } & ErrorOptions = {}) {
    super(
      wrongHost
        ? 'The desktop app and the headless runtime use different secure storage. Open this profile with the runtime that created it; use a separate data folder for the other one.'
        : 'The device identity key is not available in system secure storage.',
      options,
    );
    this.wrongHost = wrongHost;
  }
}
