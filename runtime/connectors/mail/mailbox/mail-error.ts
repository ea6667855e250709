/** A failure that the agent can act on. It reads the message word for word. */
export class MailError extends Error {
  override readonly name = 'MailError';
}
