import { dropUndefined } from '../../../common/columns.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { readOptionalString } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';

const personOnlyParams: JsonSchema = {
  type: 'object',
  description: 'For people of the organisation only (their own variant).',
};

export function registerMethodListRpc(registry: RpcRegistry): void {
  registry.add(
    'rpc.methods',
    { agent: 'open', params: takesOnly('Lists the methods with their parameters.', { match: nullable(is.text(100)) }) },
    (params) => {
      const match = readOptionalString(params, 'match', { max: 100, allowEmpty: true })?.trim().toLowerCase() ?? '';
      const matches = (text = '') => text.toLowerCase().includes(match);
      const all = registry.methods().map((name) => describe(registry, name));
      return { methods: all.filter((method) => matches(method.name) || matches(method.params.description)) };
    },
  );
}

function describe(registry: RpcRegistry, name: string) {
  const { rule = {}, params = personOnlyParams } = registry.get(name) ?? {};
  const need = registry.needOf(name) ?? 'none';
  const agent = typeof need === 'function' ? 'depends' : need;
  return dropUndefined({ name, params, agent, secure: rule.secure, connector: rule.external, person: rule.person });
}
