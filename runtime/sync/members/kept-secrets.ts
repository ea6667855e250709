import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { guarded } from '../../../machine/log/log.ts';
import { postNote } from '../../org/chats/lines/post-status-line.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { CompanyRecords } from './company-records.ts';
import { isForCompany } from './to-company.ts';

/**
 * On a member's PC: what the member writes goes to the company with the names alone of their passwords and keys, which nobody can use
 * there. The member is told below the line.
 */
export function tellOfKeptSecrets(
  services: Pick<
    Services,
    | 'clock'
    | 'log'
    | 'db'
    | 'kv'
    | 'bus'
    | 'numbers'
    | 'secrets'
    | 'agents'
    | 'chats'
    | 'delivery'
    | 'tasks'
    | 'devices'
    | 'people'
  >,
): () => void {
  const { bus, log, secrets } = services;
  const told = new Set<string>();
  const company = new CompanyRecords(services);
  const tell = (line: Message) => {
    if (line.authorId !== humanId || cameFromElsewhere(line)) return;
    const kept = secretHandleIds(line.body).filter((id) => secrets.find(id) && !told.has(`${line.id} ${id}`));
    if (kept.length === 0 || !isForCompany(services, company, line.conversationId)) return;
    for (const id of kept) told.add(`${line.id} ${id}`);
    const text =
      'The password or key in that line stays on your PC: the others read only its name, and the company’s agents cannot use it. The company’s owner can add it to the Secrets there.';
    guarded(log, 'a kept secret was not told', () => postNote(services, line.conversationId, text));
  };
  const stops = [bus.on('message.created', tell), bus.on('message.updated', tell)];
  return () => {
    for (const stop of stops) stop();
  };
}
