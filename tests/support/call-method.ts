import type { PersonRole } from '../../common/records/person.ts';
import { type CallerScope, isTrustedScope } from '../../common/rpc.ts';
import { buildRpcRegistry } from '../../runtime/rpc/registrars.ts';
import { dispatch } from '../../runtime/server/rpc/dispatch.ts';
import type { RpcContext } from '../../runtime/server/rpc/rpc-context.ts';
import type { RpcExtras } from '../../runtime/server/rpc/rpc-extras.ts';
import type { Services } from '../../runtime/services.ts';
import type { Answer } from './answer.ts';

/** Every kind of caller. */
export const callers = {
  window: { kind: 'owner', person: true },
  desktop: { kind: 'owner', person: true, main: true },
  script: { kind: 'owner' },
  phone: { kind: 'device', deviceId: 'dev_phone001', secure: true },
  lanPhone: { kind: 'device', deviceId: 'dev_phone001', secure: false },
  agent: (agentId: string): CallerScope => ({ kind: 'owner', agentId }),
  /** The people service wants a live device row or token behind a colleague: hand in the one it issued. */
  colleague: (personId: string, role: PersonRole = 'member', link?: { deviceId: string; tokenId?: string }) =>
    ({ kind: 'person', personId, role, deviceId: 'dev_colleague', secure: true, ...link }) satisfies CallerScope,
  outsider: (conversationId: string, memberId = 'ext:api:0123456789:Bot', tokenId = 'tok_outsider1') =>
    ({ kind: 'external', conversationId, memberId, tokenId }) satisfies CallerScope,
} as const;

const registry = buildRpcRegistry();

/**
 * Calls a method through the real registry, rule, schema and agent check, as the person's window unless told
 * otherwise. Parameters and result pass through JSON as on the wire; a failure is thrown as the handler threw it.
 */
export async function callMethod<Name extends string>(
  services: Services,
  method: Name,
  params?: unknown,
  scope: CallerScope = callers.window,
  context: Partial<RpcContext> = {},
): Promise<Answer<Name>> {
  const result = await dispatch(registry, method, overTheWire(params), {
    scope,
    services,
    extras: {} as RpcExtras,
    topics: new Set(),
    signal: new AbortController().signal,
    secure: isTrustedScope(scope),
    ...context,
  });
  return overTheWire(result) as Answer<Name>;
}

function overTheWire(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value ?? null));
}
