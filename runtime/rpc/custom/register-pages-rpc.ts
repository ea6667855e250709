import { readString } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { listPages, pageHtml } from '../../storage/custom/pages.ts';
import { is, takes, takesOnly } from '../schema.ts';

const rule = { agent: 'open', secure: true } as const;
const maxNameLength = 200;

export function registerPagesRpc(registry: RpcRegistry): void {
  registry.add('pages.list', { ...rule, params: takes('Lists the custom pages of the data folder.') }, (_, context) =>
    listPages(context.services.paths.data),
  );
  registry.add(
    'pages.read',
    { ...rule, params: takesOnly('The HTML document of a custom page.', { name: is.text(maxNameLength) }, ['name']) },
    (params, { services }) => ({
      html: pageHtml(services.paths.data, readString(params, 'name', { max: maxNameLength })),
    }),
  );
}
