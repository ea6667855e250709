import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId, type ExternalScope } from '../../../common/rpc.ts';
import { cleanLine, firstChars } from '../../../common/text/cut-text.ts';
import { externalSendOnly, externalTokenLive } from '../../org/external/external-agent-auth.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { colleagueReads, ownerReads, type Reader } from '../../visibility/readers.ts';

/**
 * As whom a call writes, answers and is told: whoever sits at this PC, or the owner, whose phones call here too. An agent's `ot`
 * acts for the one who wants its work.
 */
export function personOfCall({ scope, services }: Pick<RpcContext, 'scope' | 'services'>): string {
  if (scope.kind !== 'owner') return humanId;
  if (!scope.agentId) return services.pcs.person();
  const run = scope.runId === undefined ? undefined : services.runs.get(scope.runId);
  return run ? leaderOfWork(services, run) : humanId;
}

/** By whom a change is said to be: an agent's `ot` signs with the agent, not with the one it acts for. */
export function signerOfCall(context: Pick<RpcContext, 'scope' | 'services'>): string {
  return callingAgentId(context.scope) ?? personOfCall(context);
}

/** The colleague who calls; nothing for any other caller. Refuses once their access has ended. */
export function colleagueCallerOf({ scope, services }: RpcContext): Person | undefined {
  return scope.kind === 'person' ? services.people.caller(scope) : undefined;
}

/** What a call lists of the company. */
export function readerOfCall(context: RpcContext): Reader {
  const colleague = colleagueCallerOf(context);
  return colleague ? colleagueReads(context.services.db, colleague) : ownerReads;
}

/** The first step of every colleague's variant of a method. */
export function requireColleague(context: RpcContext): Person {
  const colleague = colleagueCallerOf(context);
  if (!colleague) throw new OstrelError('forbidden', 'Only people of the organisation use this.');
  return colleague;
}

/** For methods that read: a connection can outlive the access it was opened with. */
export function requireLiveCaller(context: RpcContext): void {
  colleagueCallerOf(context);
  if (context.scope.kind === 'external' && externalSendOnly(context.services, requireExternal(context))) {
    refuse('This automatic sender may only send messages into its chat.', 'send_only');
  }
}

/** The outside agent that calls, while it is still in its chat. */
export function requireExternal({ scope, services }: RpcContext): ExternalScope {
  if (scope.kind !== 'external') throw new OstrelError('forbidden', 'Only external agents use this.');
  return externalTokenLive(services, scope)
    ? scope
    : refuse('This external agent is no longer in the chat.', 'removed');
}

/** Nothing for a caller that is not a paired device. */
export function callerDeviceName({ scope, services }: RpcContext): string | undefined {
  if (scope.kind !== 'device') return undefined;
  const name = services.pcs.nameOf(scope.deviceId) ?? '';
  return firstChars(cleanLine(name), 60) || 'a phone';
}

function refuse(message: string, reason: string): never {
  throw new OstrelError('forbidden', message, { details: { reason } });
}
