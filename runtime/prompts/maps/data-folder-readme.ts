import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentsDir } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { cleanPromptText } from '../texts/clean-prompt-text.ts';
import { renderTemplate } from '../texts/render-template.ts';

const limits = { maxBytes: 512 * 1024 };

const opening =
  "Who is who in this folder. The app writes this list when the team changes. Each folder holds SYSTEM.md (the agent's instructions), HUMAN.md (the person's lines to it) and skills/ (its main skills).";

/** Writes the two maps with which the data folder explains itself. */
export class DataFolderReadme {
  #subscriptions: (() => void)[] = [];
  #pending?: NodeJS.Timeout;

  constructor(private readonly services: Services) {}

  /** The root map tells which services this build has, so it is started once all of them stand. */
  start(): void {
    this.writeRoot();
    this.writeAgents();
    const events = ['agent.upserted', 'agent.removed', 'settings.updated', 'numbers.changed'] as const;
    this.#subscriptions = events.map((event) => this.services.bus.on(event, () => this.#later()));
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    clearTimeout(this.#pending);
    this.#pending = undefined;
  }

  /** Says whether the file was written. */
  writeRoot(): boolean {
    const { paths } = this.services;
    return this.#write(paths.data, 'README.md of the data folder not written', () => rootMap(this.services));
  }

  writeAgents(): boolean {
    const { paths, agents, settings } = this.services;
    return this.#write(agentsDir(paths.data), 'agents/README.md not written', () =>
      agentsMap(agents.list({ includeArchived: true, untouched: true }), settings.get().profile.name),
    );
  }

  #later(): void {
    this.#pending ??= setTimeout(() => {
      this.#pending = undefined;
      this.writeAgents();
    }, secondMs).unref();
  }

  #write(folder: string, failure: string, map: () => string): boolean {
    const { log, rootWatcher } = this.services;
    const file = join(folder, dataEntries.readme);
    const write = () => {
      const text = map();
      const current = readTextFile(file, limits);
      if (current.kind === 'ok' && current.text === text) return false;
      writeFileAtomic(file, `${text}\n`, rootWatcher);
      return true;
    };
    return guarded(log, failure, write) ?? false;
  }
}

/** The README of the data folder. It promises nothing of a part, and names no skill, that this build lacks. */
function rootMap(services: Services): string {
  const { paths, host } = services;
  const parts = {
    has_tabs: host.sideView,
    has_companies: host.app.companies,
  };
  const switches = [
    ...Object.entries(parts).flatMap(([name, part]) => (part ? name : [])),
    ...readdirSync(join(paths.resources, 'skills')).map((skill) => `skill_${skill.replaceAll('-', '_')}`),
  ];
  const template = cleanPromptText(readFileSync(join(paths.resources, 'maps', 'data-folder.md'), 'utf8'));
  const values = { data: paths.data, workspace: paths.workspace };
  return renderTemplate(template, { ...values, ...Object.fromEntries(switches.map((name) => [name, 'yes'])) });
}

/** `agents/README.md`. The folders are named by id, so this is how a person finds the one they look for. */
function agentsMap(agents: readonly Agent[], personName: string): string {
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
