import { mkdirSync } from 'node:fs';
import { OstrelError } from '../../../common/errors.ts';
import type { AppCommand } from '../app-command.ts';
import { ticketWord } from '../launch/launch-words.ts';
import { type RepairTicket, writeTicket } from './repair-ticket.ts';

interface RepairOptions {
  dataDir: string;
  version: string;
  company: string | null;
  command: AppCommand;
  downloads: string;
  /** An update has stopped the company and will end this process. */
  isDraining?(): boolean;
  quit(): void;
}

/** The answer to the page leaves first. */
const quitAfterMs = 150;

/** What the repair screen asks of the desktop. Folders are moved by the next start, while nobody has them open. */
export class RepairActions {
  #relaunching = false;

  constructor(private readonly options: RepairOptions) {}

  fresh(schema?: number): Promise<void> {
    return this.#withTicket({ schema }, 'Could not prepare to start fresh. Your data folder was not moved.');
  }

  bringBack(appSchema: number): Promise<void> {
    const failed = 'Could not prepare to bring back your old data. Nothing was moved.';
    return this.#withTicket({ restore: true, appSchema }, failed);
  }

  async relaunch(): Promise<void> {
    this.#refuseTwice();
    this.#relaunch();
  }

  async downloads(): Promise<string> {
    const { downloads } = this.options;
    mkdirSync(downloads, { recursive: true });
    return downloads;
  }

  async #withTicket(ticket: RepairTicket, failed: string): Promise<void> {
    this.#refuseTwice();
    const { dataDir, version } = this.options;
    try {
      this.#relaunch(ticketWord(writeTicket(dataDir, version, ticket)));
    } catch (cause) {
      throw new OstrelError('conflict', failed, { cause });
    }
  }

  #refuseTwice(): void {
    if (!this.#relaunching && !this.options.isDraining?.()) return;
    throw new OstrelError('conflict', 'Tamsel is already restarting.');
  }

  #relaunch(...words: string[]): void {
    const { command, company, quit } = this.options;
    command.startAfterExit(company, ...words);
    this.#relaunching = true;
    setTimeout(quit, quitAfterMs);
  }
}
