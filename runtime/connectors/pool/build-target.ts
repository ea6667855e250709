import type { Connector } from '../../storage/connectors/connector.ts';
import type { ConnectTarget } from './connect-connector.ts';
import { httpTarget } from './http-target.ts';
import { mailTarget } from './mail-target.ts';
import { resolveHandles } from './resolve-handles.ts';
import type { TargetSources } from './target-sources.ts';

/** Where a connector leads, with its secrets in place. */
export async function buildTarget(connector: Connector, sources: TargetSources): Promise<ConnectTarget> {
  switch (connector.transport) {
    case 'http':
      return { kind: 'http', ...httpTarget(connector, sources) };
    case 'mail':
      return mailTarget(connector, sources);
    case 'stdio': {
      const { command, args, cwd, env = {} } = connector;
      const variables: [string, string][] = [];
      for (const [name, text] of Object.entries(env)) {
        variables.push([name, await resolveHandles(sources.secrets, text)]);
      }
      return { kind: 'stdio', command, args, cwd, env: Object.fromEntries(variables) };
    }
  }
}
