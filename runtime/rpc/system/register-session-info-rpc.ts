import { dropUndefined } from '../../../common/columns.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { ParamsOf, Result } from '../../../common/methods/methods.ts';
import { type MethodInfo, sessionMethods } from '../../../common/methods/session.ts';
import type { SessionInfo } from '../../../common/records/session-info.ts';
import { type CallerScope, callingAgentId, isScript } from '../../../common/rpc.ts';
import type { CallRule } from '../../security/agent-need.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { ruleRefusal } from '../../server/rpc/rpc-rule.ts';
import { colleagueCallerOf } from '../callers/who-calls.ts';
import { registrar } from '../registrar.ts';

const colleagueSections = ['todo', 'chat', 'tasks'];
const ownerSections = [...colleagueSections, 'settings', 'manage', 'permissions'];
const colleagueOnlyParams: JsonSchema = {
  type: 'object',
  description: 'For people of the organisation only (their own variant).',
};

export const registerSessionInfoRpc = registrar(sessionMethods, (registry) => ({
  'rpc.methods': { agent: 'open', script: true, run: (params) => methodList(registry, params) },
  'session.info': {
    agent: 'open',
    script: true,
    colleague: 'member',
    run: (_, context) => sessionInfo(registry, context),
  },
}));

function sessionInfo(registry: RpcRegistry, context: RpcContext): SessionInfo {
  const { scope, secure, services } = context;
  const judged = (refusal: ReturnType<typeof ruleRefusal>) =>
    registry.methods().filter((name) => ruleRefusal(registry.get(name)?.rule ?? {}, scope) === refusal);
  const isOpen = (name: string) => !isClosedTo(scope, registry.ruleOf(name));
  const lists = { allowedMethods: judged(undefined).filter(isOpen), insecure: judged('insecure') };
  const colleague = colleagueCallerOf(context);
  const isSecure = scope.kind === 'person' ? scope.secure === true : secure;
  const line: Pick<SessionInfo, 'secure' | 'secureUrl' | 'fileTicket'> = dropUndefined({
    secure: isSecure,
    secureUrl: isSecure ? undefined : services.pwa.secureUrl,
    fileTicket: services.pwa.fileTicket(scope),
  });
  if (!colleague)
    return { kind: scope.kind === 'owner' ? 'owner' : 'device', ...line, ...lists, capabilities: ownerSections };
  const { id, name, title, scopes, role } = colleague;
  return {
    kind: 'person',
    ...line,
    capabilities: colleagueSections,
    allowedMethods: lists.allowedMethods.filter((method) => scopes.startChats || method !== 'chats.create'),
    insecure: lists.insecure,
    person: { id, name, title, scopes, role },
  };
}

/** What agents or scripts are refused whatever the call holds. */
function isClosedTo(scope: CallerScope, rule?: CallRule): boolean {
  if (isScript(scope)) return !rule?.script;
  return callingAgentId(scope) !== undefined && rule?.agent === 'person';
}

function methodList(registry: RpcRegistry, { match = '' }: ParamsOf<'rpc.methods'>): Result<'rpc.methods'> {
  const matches = (text = '') => text.toLowerCase().includes(match.trim().toLowerCase());
  const all = registry.methods().map((name) => describe(registry, name));
  return { methods: all.filter((method) => matches(method.name) || matches(method.params.description)) };
}

function describe(registry: RpcRegistry, name: string): MethodInfo {
  const { rule = {}, params = colleagueOnlyParams } = registry.get(name) ?? {};
  const need = registry.ruleOf(name)?.agent ?? 'none';
  const agent = typeof need === 'string' ? need : 'depends';
  return dropUndefined({ name, params, agent, secure: rule.secure, connector: rule.external, person: rule.colleague });
}
