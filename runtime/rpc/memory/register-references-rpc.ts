import { readId, readOptionalBoolean, readOptionalEnum, readOptionalString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { reasonKinds, rememberMessage } from '../../memory/references.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';

const rememberParams = takesOnly(
  "Keeps one of the person's own messages as an example of how they write, the reason behind it, or both.",
  {
    messageId: is.id,
    why: nullable(is.text(4000)),
    whyKind: nullable(is.oneOf(reasonKinds)),
    keepExample: nullable(is.boolean),
    situation: nullable(is.text(300)),
    audience: nullable(is.text(120)),
  },
  ['messageId'],
);

export function registerReferencesRpc(registry: RpcRegistry): void {
  registry.add('references.remember', { agent: 'open', params: rememberParams }, (params, { services }) => {
    const input = {
      messageId: readId(params, 'messageId'),
      why: readOptionalString(params, 'why', { multiline: true, allowEmpty: true }),
      whyKind: readOptionalEnum(params, 'whyKind', reasonKinds),
      keepExample: readOptionalBoolean(params, 'keepExample'),
      situation: readOptionalString(params, 'situation', { allowEmpty: true }),
      audience: readOptionalString(params, 'audience', { allowEmpty: true }),
    };
    return rememberMessage(services, input, humanId);
  });
}
