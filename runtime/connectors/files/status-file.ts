import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { transports } from '../../../common/connectors/transports.ts';
import type { ConnectedApp, ConnectorProblem } from '../../../common/records/connected-app.ts';
import { type OwnWrites, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { McpTool } from '../mcp/app-connection.ts';

interface ConnectorStatusFile {
  apps: ConnectedApp[];
  problems: readonly ConnectorProblem[];
  now: number;
}

/** Tells the person and the agents what became of each connector. The app never reads it; a failed write is nothing. */
export function writeConnectorStatus(
  dataDir: string,
  { apps, problems, now }: ConnectorStatusFile,
  writes?: OwnWrites,
): void {
  const connectors = apps.map((app) => [
    app.name,
    dropUndefined({
      id: app.id,
      type: transports[app.transport].file,
      status: app.status,
      tools: app.tools,
      error: app.error ?? app.full,
      signInUrl: app.signInUrl,
      toolNames: app.toolNames.length > 0 ? app.toolNames : undefined,
    }),
  ]);
  const content = dropUndefined({
    note: 'Written by the app – edit mcp.json / mail.json instead.',
    updatedAt: new Date(now).toISOString(),
    problems: problems.length > 0 ? problems.map(({ text }) => text) : undefined,
    connectors: Object.fromEntries(connectors),
  });
  const file = join(dataDir, dataEntries.connectors, 'status.json');
  attempt(() => writeFileAtomic(file, `${JSON.stringify(content, null, 2)}\n`, writes));
}

/** Prices under a name that the app does not list. Before it has listed any, nothing is known to be wrong. */
export function unmatchedPriceProblems(
  items: { connector: Connector; tools: readonly McpTool[] }[],
): ConnectorProblem[] {
  return items.flatMap(({ connector: { name, toolPrices }, tools }) => {
    if (!toolPrices || toolPrices === 'unreadable' || tools.length === 0) return [];
    const listed = tools
      .slice(0, 20)
      .map((tool) => tool.name.slice(0, 60))
      .join(', ');
    return [...toolPrices.keys()]
      .filter((priced) => !tools.some((tool) => tool.name === priced))
      .map((priced) => ({
        file: 'mcp',
        text: `mcp.json: "${name}": the app lists no tool ${JSON.stringify(priced)}, so this price applies to nothing. The key is the exact MCP tool name (listed: ${listed}).`,
      }));
  });
}
