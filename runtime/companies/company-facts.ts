import { dropUndefined } from '../../common/columns.ts';
import { asObject, asObjects, asText } from '../../common/json.ts';
import type { Company, CompanyFacts, CompanyView, LinkedPc } from '../../common/records/company.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { secondMs } from '../../common/time/durations.ts';
import { listCompanies } from '../../machine/companies/companies.ts';
import { runningCompany } from '../../machine/companies/running-company.ts';
import { linkedPcs } from '../devices/linked-pcs.ts';
import { callCompany } from '../net/outgoing/call-company.ts';
import { titleAtFirm } from '../org/people/title-at-firm.ts';
import type { Services } from '../services.ts';

const answerMs = 3 * secondMs;

/** This PC's companies, with what this one knows of itself. */
export function companiesHere(services: Services): CompanyView[] {
  return listCompanies(services.host.app).map((company) =>
    company.current ? { ...company, ...factsHere(services) } : company,
  );
}

function factsHere(services: Services): CompanyFacts {
  const there = titleAtFirm(services);
  const title = there && `${there} · ${services.settings.get().profile.name}`;
  const role = there ? 'employee' : 'owner';
  return dropUndefined({ role, title, linkedPcs: linkedPcs(services), start: services.host.app.start });
}

/** The company's facts as its own runtime tells them. */
export async function factsOf({ folder }: Company, signal: AbortSignal): Promise<CompanyFacts> {
  try {
    const answer = asObject(await callCompany(folder, 'companies.list', {}, { signal, timeoutMs: answerMs }));
    const { role, title, linkedPcs } = asObject(asObjects(answer.companies).find(({ current }) => current === true));
    return dropUndefined({
      running: true,
      role: role === 'owner' || role === 'employee' ? role : undefined,
      title: firstChars(asText(title), 160) || undefined,
      linkedPcs: Array.isArray(linkedPcs) ? asObjects(linkedPcs).flatMap(readPc) : undefined,
    });
  } catch {
    return { running: runningCompany(folder) !== undefined };
  }
}

function readPc({ name, online, isColleagues }: Record<string, unknown>): LinkedPc[] {
  if (typeof name !== 'string' || typeof online !== 'boolean') return [];
  return [{ name: firstChars(name, 120), online, ...(isColleagues === true && { isColleagues }) }];
}
