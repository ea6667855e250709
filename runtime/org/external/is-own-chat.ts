import type { ExternalScope } from '../../../common/rpc.ts';
import { formerChatIds } from '../../numbers/restamp/former-ids.ts';
import type { Services } from '../../services.ts';

/** An outside program keeps the id that its chat had when it was let in, also once two companies have met and ids have moved. */
export function isOwnChat({ db }: Pick<Services, 'db'>, { conversationId }: ExternalScope, said: string): boolean {
  return said === conversationId || formerChatIds(db, conversationId).includes(said);
}
