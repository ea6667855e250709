import type { SessionInfo } from '../../../common/records/session-info.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { ruleRefusal } from '../../server/rpc/rpc-rule.ts';
import { personCallerOf } from '../callers/person-caller.ts';

const personSections = ['todo', 'chat', 'tasks'];
const ownerSections = [...personSections, 'settings', 'manage', 'permissions'];

export function sessionInfo(registry: RpcRegistry, context: RpcContext): SessionInfo {
  const { scope, secure } = context;
  const judged = (refusal: ReturnType<typeof ruleRefusal>) =>
    registry.methods().filter((name) => ruleRefusal(registry.get(name)?.rule ?? {}, scope) === refusal);
  const lists = { allowedMethods: judged(undefined), insecure: judged('insecure') };
  const person = personCallerOf(context);
  if (!person)
    return { kind: scope.kind === 'owner' ? 'owner' : 'device', secure, ...lists, capabilities: ownerSections };
  const { id, name, title, scopes, role } = person;
  return {
    kind: 'person',
    secure: scope.kind === 'person' && scope.secure === true,
    capabilities: personSections,
    allowedMethods: lists.allowedMethods.filter((method) => scopes.startChats || method !== 'chats.create'),
    insecure: lists.insecure,
    person: { id, name, title, scopes, role },
  };
}
