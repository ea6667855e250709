import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';

const opening =
  "Who is who in this folder. The app writes this list when the team changes. Each folder holds SYSTEM.md (the agent's instructions), HUMAN.md (the person's lines to it) and skills/ (its main skills).";

/** `agents/README.md`. The folders are named by id, so this is how a person finds the one they look for. */
export function agentsMap(agents: readonly Agent[], personName: string): string {
  const names = new Map(agents.map(({ id, name }) => [id, name]));
  const managerOf = ({ managerId = humanId }: Agent) =>
    managerId === humanId ? personName.trim() || 'The person' : (names.get(managerId) ?? managerId);
  const table = (lastColumn: string, listed: Agent[]) =>
    [
      row(['Name', 'Folder', 'Role', lastColumn]),
      '|---|---|---|---|',
      ...listed.map((agent) => row([agent.name, `${agent.id}/`, agent.role || '–', managerOf(agent)])),
    ].join('\n');
  const active = agents.filter(({ archivedAt }) => archivedAt === undefined);
  const archived = agents.filter(({ archivedAt }) => archivedAt !== undefined);
  const archivedPart = archived.length > 0 ? ['## Archived', table('Reported to', archived)] : [];
  return ['# Agents', opening, table('Reports to', active), ...archivedPart].join('\n\n');
}

function row(cells: string[]): string {
  return `| ${cells.map((cell) => cell.replace(/\r\n?|\n/g, ' ').replaceAll('|', '\\|')).join(' | ')} |`;
}
