import { rmSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { Result } from '../../../common/methods/methods.ts';
import { isScript } from '../../../common/rpc.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { companyById, listCompanies } from '../../../machine/companies/companies.ts';
import { freePath } from '../../../machine/files/numbered-paths.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { callCompany } from '../../net/outgoing/call-company.ts';
import { exportSecrets } from '../../security/secrets/export/export-secrets.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

type Exported = Result<'companies.export'>;

export const exportSummary = 'Export a whole company, with all its passwords and cards as plain text';
const maxNameChars = 60;

/** A running company exports itself: only its runtime can read its secrets. */
export const exportCompany: Handler<'companies.export'> = async ({ id, dir }, { services, extras, scope, signal }) => {
  if (!isAbsolute(dir)) rejectParam('dir', 'an absolute path');
  const { app } = services.host;
  const company = id === undefined ? listCompanies(app).find(({ current }) => current) : companyById(app, id);
  if (company && !company.current) {
    return (await callCompany(company.folder, 'companies.export', { dir }, { signal })) as Exported;
  }
  if (pathWithin(services.paths.data, dir)) {
    throwBadRequest("Choose a folder outside the company's data folder for the export.");
  }
  const name = company?.label ?? services.settings.get().profile.company;
  if (isScript(scope)) await askHere(services, dir, signal);
  const folder = freePath(dir, `${folderName(name)} ${dateStamp(services.clock.now())}`, { isFolder: true });
  const backup = await extras.portability.backup(folder);
  const { path } = backup;
  try {
    const byAgent = scope.kind === 'owner' && !scope.person;
    const { count } = await exportSecrets(services, { file: join(path, 'secrets.csv'), byAgent });
    return { ...backup, secrets: count };
  } catch (error) {
    // It would pass for an export.
    rmSync(path, { recursive: true, force: true });
    throw error;
  }
};

/** Another company of this PC calls without a name, as any program could. */
async function askHere({ security }: Services, dir: string, signal: AbortSignal): Promise<void> {
  const answer = await security.gate({
    agentId: 'company',
    runId: undefined,
    agentName: 'Another company on this PC',
    capability: 'accounts',
    eachTime: true,
    summary: exportSummary,
    given: `Into the folder ${dir}`,
    fingerprint: stepFingerprint('companies.export', { dir }),
    signal,
  });
  if (answer.ok) return;
  const text = 'Nothing was exported: that company asks for your yes first, under its Tasks. After it, export again.';
  throw new OstrelError('forbidden', text);
}

function folderName(name: string): string {
  const line = name
    .replace(/[<>:"/\\|?*\p{Cc}]+/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return firstChars(line.replace(/[. ]+$/, ''), maxNameChars).replace(/[. ]+$/, '') || 'Tamsel company';
}
