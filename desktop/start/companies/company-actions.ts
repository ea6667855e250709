import { mkdirSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { isCompanyId } from '../../../common/company-id.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { companyStarts, type OpenedCompany } from '../../../common/records/company.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { askCompany } from '../../../machine/companies/ask-company.ts';
import {
  companyFolder,
  freeCompanyId,
  isFolder,
  listCompanies,
  noCompanyText,
} from '../../../machine/companies/companies.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import type { AppCommand } from '../app-command.ts';
import { startWord, words } from '../launch/launch-words.ts';
import { isRemoved, markRemoved } from './removal-mark.ts';

interface CompanyActionsOptions {
  /** With the folders of this PC's companies. */
  app: { companies: NonNullable<AppFacts['companies']>; dataDir: string };
  company: string | null;
  command: AppCommand;
  isShown(): boolean;
  show(): void;
  quit(): void;
  /** Takes the folders of removed companies away. */
  sweep(): void;
  /** Between two looks whether a company has started. */
  startMs?: number;
}

const startTries = 60;
/** It looks for its other PCs, and hands over to them what they lack. */
const leaveMs = minuteMs;
const knownMs = hourMs;

/** What the runtime may ask of the desktop for the companies of this PC. */
export class CompanyActions {
  /** When the person learned of a linked company that it does not start or answer. Later it may again. */
  readonly #broken = new Map<string | null, number>();

  constructor(private readonly options: CompanyActionsOptions) {}

  async open({ id = null, create, start }: JsonObject): Promise<OpenedCompany> {
    const { app, company, command, show } = this.options;
    if (create !== undefined && typeof create !== 'boolean') throwBadRequest('Invalid create.');
    const how = companyStarts.find((known) => known === start);
    if (start !== undefined && !how) throwBadRequest('Invalid start: new or join.');
    if (id !== null && !isCompanyId(id)) return throwBadRequest('Invalid company id.');

    const opened = create && id === null ? freeCompanyId(this.options.app.companies.dir) : id;
    const folder = companyFolder(app.companies, opened);
    if (create) mkdirSync(folder, { recursive: true, mode: 0o700 });
    else if (opened === null ? isRemoved(folder) : !isCompany(folder))
      throw new OstrelError('not_found', noCompanyText);
    if (opened === company) show();
    else {
      const isToJoin = create && how === 'join';
      await command
        .start(opened, ...(isToJoin ? [startWord('join')] : []))
        .catch(() => throwUnavailable('The company could not be started.'));
    }
    return { ok: true, id: opened };
  }

  async remove({ id, name, isLinked }: JsonObject): Promise<{ ok: true }> {
    const { app, company, isShown, command, quit, sweep } = this.options;
    if (id !== null && !isCompanyId(id)) {
      return throwBadRequest('Invalid company id: one from companies.list, or null for the first company.');
    }
    const folder = companyFolder(app.companies, id);
    if (id !== company && !isCompany(folder)) throw new OstrelError('not_found', noCompanyText);
    const others = listCompanies(app).filter((other) => other.id !== id);
    if (others.length === 0) {
      throw new OstrelError(
        'conflict',
        'This is the only company on this PC, so it stays. Another company comes first (the profile menu\'s "+").',
      );
    }
    if (id === company) {
      markRemoved(folder, name);
      const next = others.find((other) => runningCompany(other.folder)) ?? others[0];
      if (next && isShown()) await command.start(next.id).catch(() => {});
      setTimeout(quit, 0);
    } else {
      await this.#leave(id, folder, isLinked === true);
      markRemoved(folder, name);
      sweep();
    }
    return { ok: true };
  }

  /** Only its own runtime can tell a company's other PCs. Once it is marked as removed, that would neither start nor do it. */
  async #leave(id: string | null, folder: string, isLinked: boolean): Promise<void> {
    const mustTell = isLinked && Date.now() - (this.#broken.get(id) ?? 0) > knownMs;
    if (mustTell && !runningCompany(folder) && !(await this.#starts(id, folder))) throw this.#untold(id, 'start');
    const answer = await askCompany(folder, 'companies.remove', { id }, leaveMs);
    // One that has marked itself may end over its answer.
    if (isRemoved(folder)) return;
    if (answer?.error) {
      throw new OstrelError('conflict', asText(asObject(answer.error).message) || 'The company did not leave.');
    }
    if (mustTell && !answer) throw this.#untold(id, 'answer');
  }

  async #starts(id: string | null, folder: string): Promise<boolean> {
    const { command, startMs = secondMs } = this.options;
    await command.start(id, words.background).catch(() => {});
    for (let left = startTries; left > 0; left--) {
      if (runningCompany(folder)) return true;
      await delay(startMs);
    }
    return false;
  }

  /** The person may have it deleted all the same. */
  #untold(id: string | null, lacks: 'start' | 'answer'): OstrelError {
    this.#broken.set(id, Date.now());
    const text = `The company does not ${lacks}, so its other PCs cannot hear that this one leaves. Leave again to delete it here all the same.`;
    return new OstrelError('unavailable', text);
  }
}

function isCompany(folder: string): boolean {
  return isFolder(folder) && !isRemoved(folder);
}
