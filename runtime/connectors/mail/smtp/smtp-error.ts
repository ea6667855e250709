/** Where in the conversation the server refused. */
export type SmtpStage = 'connect' | 'auth' | 'from' | 'rcpt' | 'data';

/** The server refused, so nothing was sent. */
export class SmtpError extends Error {
  override readonly name = 'SmtpError';

  constructor(
    readonly code: number,
    stage: SmtpStage,
    recipients?: string,
  ) {
    super(smtpErrorText(code, stage, recipients));
  }
}

function smtpErrorText(code: number, stage: SmtpStage, recipients = ''): string {
  if (code === 421) return 'The mail server is not available right now – try again later.';
  if (code >= 450 && code <= 459) return 'The mail server could not take the message right now – try again later.';
  if (code === 552 || code === 523) return 'The message is too large for the mail server.';
  if (stage === 'rcpt') return `The mail server refused the recipient ${recipients} (SMTP ${code}).`;
  if (stage === 'from') {
    return `The mail server refused the sender address (SMTP ${code}) – it must be the mailbox's own address.`;
  }
  if (stage === 'data') {
    return `The mail server refused the message (SMTP ${code}) – it may look like spam or break a rule of the server.`;
  }
  return `The mail server refused the request (SMTP ${code}).`;
}
