// A partner leads the company besides the owner, and has all of it on a PC of their own. What they say there is their own line
// or task, under their name, and counts for agents as the wish of whoever leads the company.
import { isDirectChat } from '../../common/chats/direct-pair.ts';
import { OstrelError } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { isPartnersLine, isWords, type Message } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import type { Database } from '../storage/database.ts';
import { callerScopeNow } from './caller.ts';
import { isActiveCeo } from './ceo-chats.ts';
import { colleaguesNow } from './turn-now.ts';

const linesLookedAt = 20;

/** Whether this PC's person is a partner, and this comes from the PC itself. Their phone speaks as a colleague's. */
export function isPartnerHere({ pcs }: Pick<Services, 'pcs'>, personId: string): boolean {
  const isFromAfar = callerScopeNow()?.kind === 'person' || colleaguesNow().includes(personId);
  return personId !== humanId && personId === pcs.person() && !isFromAfar;
}

/** Whether they have the owner's say in what is done here now. */
export function hasOwnersSay(services: Pick<Services, 'pcs'>, personId: string): boolean {
  return personId === humanId || isPartnerHere(services, personId);
}

/** Whether they lead the company, as the owner does or a partner, from whichever device. */
export function leadsCompany({ db }: Pick<Services, 'db'>, personId: string): boolean {
  return personId === humanId || leadsStill(db, personId);
}

/** Whether the person has all that is the company's on a PC of their own, as the owner has and a partner. */
export function holdsCompany({ db, pcs }: Pick<Services, 'db' | 'pcs'>, personId: string): boolean {
  if (personId === humanId) return true;
  const hasPc = () => personId === pcs.person() || pcs.of(personId).some((pc) => pcs.memberAt(pc) === undefined);
  return leadsStill(db, personId) && hasPc();
}

/** Whether a partner wrote the line who leads the company still. */
export function ledLine(db: Database, line: Pick<Message, 'authorId' | 'meta'>): boolean {
  return isPartnersLine(line) && leadsStill(db, line.authorId);
}

function leadsStill(db: Database, personId: string): boolean {
  return db.get(`SELECT 1 FROM people p WHERE id = ? AND ${isActiveCeo}`, [personId]) !== undefined;
}

/** Who of those who lead the company wants some work: whoever gave the task, spoke last in the chat, or is in it without the owner. */
export function leaderOfWork(
  { db, chats, tasks }: Pick<Services, 'db' | 'chats' | 'tasks'>,
  { conversationId, taskId }: { conversationId?: string; taskId?: string },
): string {
  const partner = taskId ? tasks.repo.get(taskId)?.ledger.partner : undefined;
  if (partner && leadsStill(db, partner)) return partner;
  const lines = conversationId ? chats.messages(conversationId, { limit: linesLookedAt }) : [];
  const last = lines.findLast((line) => line.authorKind === 'human' && isWords(line));
  if (last) return ledLine(db, last) ? last.authorId : humanId;
  // A routine may have written there alone for weeks.
  const members = conversationId ? chats.members(conversationId).map(({ memberId }) => memberId) : [];
  return members.includes(humanId) ? humanId : (members.find((id) => leadsStill(db, id)) ?? humanId);
}

/** A partner reads the one-to-one chats of two others, and neither writes nor answers there. */
export function refuseInOthersChat(
  services: Pick<Services, 'chats' | 'pcs'>,
  conversationId: string,
  personId: string,
): void {
  if (!isPartnerHere(services, personId) || services.chats.isMember(conversationId, personId)) return;
  const chat = services.chats.get(conversationId);
  if (!chat || !isDirectChat(chat)) return;
  const text = 'This is a chat between two others. Write in a chat of your own: "New chat" opens it.';
  throw new OstrelError('forbidden', text, { details: { conversationId } });
}
