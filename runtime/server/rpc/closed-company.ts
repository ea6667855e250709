import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { writtenMethods } from '../../../common/methods/written-methods.ts';
import type { Services } from '../../services.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';

/** The parameters in which they name a chat, line, task, agent or person. */
const naming = [
  'id',
  'ids',
  'conversationId',
  'messageId',
  'parentId',
  'agentIds',
  'people',
  'add',
  'to',
  'successorId',
];

/**
 * On a PC that was removed from the company, it would look done and reach nobody. On a member's, only what is the company's
 * is closed.
 */
export function refuseInClosedCompany(services: Services, method: string, params: unknown): void {
  const { workStop } = services;
  if (!writtenMethods.has(method) || !workStop.isRemoved) return;
  const named = naming.flatMap((name) => asObject(params)[name]);
  if (!workStop.isClosed && !named.some((id) => typeof id === 'string' && isClosedHere(services, id))) return;
  const text =
    'This PC was removed from the company, so nobody would get what you write here. You can still read and export everything.';
  throw new OstrelError('conflict', text, { details: { method } });
}
