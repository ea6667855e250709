/** The sign-in of a connected calendar is gone, and only the person can renew it. */
export class ReconnectNeeded extends Error {
  override readonly name = 'ReconnectNeeded';

  constructor(label = 'The calendar') {
    super(`${label} sign-in expired. Connect again.`);
  }
}
