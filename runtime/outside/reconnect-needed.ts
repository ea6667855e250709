/** What was granted no longer holds: only the person can renew it. */
export class ReconnectNeeded extends Error {
  override readonly name: string = 'ReconnectNeeded';

  constructor(message = 'Sign in to the app again.') {
    super(message);
  }
}
