import { randomUUID } from 'node:crypto';
import { asObject } from '../../../common/json.ts';
import type { MailConnector, MailServer } from '../../storage/connectors/connector.ts';
import type { MailServers } from '../pool/target-sources.ts';
import type { AppsKv } from '../sign-in/apps-kv.ts';

const uuid4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

/**
 * Gives the mailbox's generation: the same one as long as its address, user and servers stay, so that a notice of new
 * mail is never taken for another mailbox's. `found` are the servers in use, known once it connects.
 */
export function mailboxGeneration(kv: AppsKv, { id, mail }: MailConnector, found?: MailServers): string {
  const facts = [mail.address, mail.user ?? null, serverFacts(mail.imap), serverFacts(mail.smtp)];
  const config = JSON.stringify(facts);
  const effective =
    found && JSON.stringify([...facts, found.user ?? null, serverFacts(found.imap), serverFacts(found.smtp)]);
  if (/secret:\/\//i.test(effective ?? config)) throw new Error('Mailbox identity unresolved.');

  const key = `mailidentity:${id}`;
  const stored = asObject(kv.get(key));
  const isSame =
    stored.config === config &&
    (effective === undefined || stored.effective === undefined || stored.effective === effective);
  const generation =
    isSame && typeof stored.generation === 'string' && uuid4.test(stored.generation) ? stored.generation : randomUUID();
  const next = { generation, config, effective: effective ?? (isSame ? stored.effective : undefined) };
  if (JSON.stringify(next) !== JSON.stringify(stored)) kv.set(key, next);
  return generation;
}

function serverFacts(server: MailServer | undefined) {
  return server ? [server.host.toLowerCase(), server.port, server.tls] : null;
}
