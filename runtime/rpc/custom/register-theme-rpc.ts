import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { readTheme } from '../../storage/custom/theme.ts';
import { takes } from '../schema.ts';

export function registerThemeRpc(registry: RpcRegistry): void {
  registry.add(
    'theme.get',
    { agent: 'open', person: 'member', params: takes("The company's own style sheet, theme.css.") },
    (_, { services }) => ({ css: readTheme(services.paths.data, services.log) }),
  );
}
