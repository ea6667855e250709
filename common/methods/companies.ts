import { isCompanyId } from '../company-id.ts';
import { is } from '../fields/is.ts';
import { type Params, rejectParam } from '../fields/params.ts';
import type { JsonObject } from '../json.ts';
import { type CompanyView, companyStarts, type OpenedCompany } from '../records/company.ts';
import type { BackupMade } from '../records/company-backup.ts';
import { method, reading, repeatable } from './method.ts';

const companyId = is.field<string | null>({ type: ['string', 'null'] }, ({ id }: Params) =>
  id === null || isCompanyId(id)
    ? id
    : rejectParam('id', 'a company id from companies.list, or null for the first company'),
);

interface CompanyExported extends BackupMade {
  /** How many entries the file of secrets holds, readable. */
  secrets: number;
  /** How many it lacks: groups of free fields, and values that the PC cannot read. */
  secretsLeft?: number;
}

export const companyMethods = {
  'companies.list': reading<{ companies: CompanyView[] }>().takesOnly('Lists the companies on this PC.', {
    facts: is.boolean.maybe().about('Asks the other companies for theirs, for up to three seconds.'),
  }),
  'companies.remove': repeatable().takesOnly('Takes a company off this PC, into the recycle bin.', {
    id: companyId.unlisted().about('Null is the first company.'),
  }),
  'companies.export': method<CompanyExported>().takesOnly(
    'Writes a backup of a company with its secrets readable into a new folder.',
    { id: companyId.orNull().about('Default this company; null is the first.'), dir: is.text(4096) },
  ),
  'companies.import': method<OpenedCompany>().takesOnly('Opens a backup or an export as a new company.', {
    path: is.text(4096).about("The absolute path of the backup's folder or of its manifest.json."),
  }),
  'companies.open': method<OpenedCompany>().takesOnly("Shows a company's window, and makes the company if asked.", {
    id: companyId.orNull().about('Default the first company.'),
    create: is.boolean.maybe(),
    start: is.oneOf(companyStarts).maybe(),
  }),
  'companies.tool': method<JsonObject>().takesOnly("Runs a tool here for another company's agent.", {
    name: is.text(120),
    args: is.object().maybe(),
    agentId: is.text(200),
    agentName: is.text(200).maybe(),
    runId: is.text(200),
    callId: is.text(200).maybe(),
    mode: is.text(200).maybe(),
    from: is.text(200).maybe(),
    held: is.object().maybe(),
    forPeople: is.list(is.text(200), 100).maybe(),
  }),
};
