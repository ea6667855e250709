/** The sign-in of a connected calendar is gone: only the person can renew it. */
export class ReconnectNeeded extends Error {
  override readonly name = 'ReconnectNeeded';

  constructor(label = 'The calendar', options?: ErrorOptions) {
    super(`${label} sign-in expired. Connect again.`, options);
  }
}
