import { documentsBase, type Receiver } from './receiver.ts';

/** What the mailbox made of a report. Trouble at the store is worth another try later, a refusal never is. */
type MailboxAnswer = 'created' | 'exists' | 'refused' | 'trouble';

interface ReportDocument {
  id: string;
  /** The sealed report in standard base64. */
  sealed: string;
  expiresAt: number;
}

/**
 * Puts a sealed report into the mailbox. `post` sends one JSON text, without cookies or other credentials, follows no
 * redirect, gives up after 20 seconds, and gives the status.
 */
export async function createReportDocument(
  receiver: Receiver,
  { id, sealed, expiresAt }: ReportDocument,
  post: (address: string, json: string) => Promise<number>,
  store?: string,
): Promise<{ answer: MailboxAnswer; status: number }> {
  const query = `documentId=${encodeURIComponent(id)}&mask.fieldPaths=v&key=${encodeURIComponent(receiver.apiKey)}`;
  const address = `${documentsBase(receiver, store)}/feedback?${query}`;
  const needed = { v: { integerValue: '1' }, sealed: { bytesValue: sealed } };
  const exp = { timestampValue: new Date(expiresAt).toISOString() };
  let status = await post(address, JSON.stringify({ fields: { ...needed, exp } }));
  // An older mailbox takes no expiry.
  if (status === 400 || status === 403) status = await post(address, JSON.stringify({ fields: needed }));
  return { answer: meaningOf(status), status };
}

function meaningOf(status: number): MailboxAnswer {
  if (status >= 200 && status <= 299) return 'created';
  if (status === 409) return 'exists';
  return [400, 403, 404].includes(status) ? 'refused' : 'trouble';
}
