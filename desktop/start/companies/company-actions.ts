import { mkdirSync } from 'node:fs';
import { isCompanyId } from '../../../common/company-id.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { companyStarts, type OpenedCompany } from '../../../common/records/company.ts';
import {
  companyFolder,
  freeCompanyId,
  isFolder,
  listCompanies,
  noCompanyText,
} from '../../../machine/companies/companies.ts';
import { runningCompany } from '../../../machine/companies/runtime-json.ts';
import type { AppCommand } from '../app-command.ts';
import { startWord } from '../launch/launch-words.ts';
import { callCompanyRuntime } from './call-company-runtime.ts';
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
}

/** What the runtime may ask of the desktop for the companies of this PC. */
export class CompanyActions {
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
      const words = create && how === 'join' ? [startWord('join')] : [];
      await command.start(opened, ...words).catch(() => throwUnavailable('The company could not be started.'));
    }
    return { ok: true, id: opened };
  }

  async remove({ id, name }: JsonObject): Promise<{ ok: true }> {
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
    markRemoved(folder, name);
    if (id === company) {
      const next = others.find((other) => runningCompany(other.folder)) ?? others[0];
      if (next && isShown()) await command.start(next.id).catch(() => {});
      setTimeout(quit, 0);
    } else {
      await callCompanyRuntime(folder, 'companies.remove', { id });
      sweep();
    }
    return { ok: true };
  }
}

function isCompany(folder: string): boolean {
  return isFolder(folder) && !isRemoved(folder);
}
