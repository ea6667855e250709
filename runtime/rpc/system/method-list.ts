import { dropUndefined } from '../../../common/columns.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import type { ParamsOf, Result } from '../../../common/methods/methods.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';

const personOnlyParams: JsonSchema = {
  type: 'object',
  description: 'For people of the organisation only (their own variant).',
};

export function methodList(registry: RpcRegistry, { match = '' }: ParamsOf<'rpc.methods'>): Result<'rpc.methods'> {
  const matches = (text = '') => text.toLowerCase().includes(match.trim().toLowerCase());
  const all = registry.methods().map((name) => describe(registry, name));
  return { methods: all.filter((method) => matches(method.name) || matches(method.params.description)) };
}

function describe(registry: RpcRegistry, name: string) {
  const { rule = {}, params = personOnlyParams } = registry.get(name) ?? {};
  const need = registry.needOf(name) ?? 'none';
  const agent = typeof need === 'function' ? 'depends' : need;
  return dropUndefined({ name, params, agent, secure: rule.secure, connector: rule.external, person: rule.person });
}
