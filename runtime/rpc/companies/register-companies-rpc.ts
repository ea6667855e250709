import { mkdirSync, rmSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { companyMethods } from '../../../common/methods/companies.ts';
import type { Result } from '../../../common/methods/methods.ts';
import { isScript } from '../../../common/rpc.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { companyById, freeCompanyId, listCompanies } from '../../../machine/companies/companies.ts';
import { freePath } from '../../../machine/files/numbered-paths.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { backupFolderOf } from '../../backup/backup-manifest.ts';
import { checkBackup } from '../../backup/check-backup.ts';
import { stageRestore } from '../../backup/restore/restore-marker.ts';
import { companiesHere, factsOf } from '../../companies/company-facts.ts';
import { leaveFirm, untilMet } from '../../devices/company/leave-firm.ts';
import { mayBeLinkedElsewhere, withStandings } from '../../devices/company/left-companies.ts';
import { callCompany } from '../../net/outgoing/call-company.ts';
import { exportsPasswords } from '../../security/agent-need.ts';
import { readHeld } from '../../security/gate/held-there.ts';
import { exportSecrets } from '../../security/secrets/export/export-secrets.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { Services } from '../../services.ts';
import { type Handler, registrar } from '../registrar.ts';

const handOverMs = 8 * secondMs;
const meetMs = 10 * secondMs;

const notFromHere =
  "companies.tool carries another company's tool calls on this PC over loopback; a phone or browser asks an agent instead.";
const employeeText =
  "The person works in this company as an employee of another firm, so its data is that firm's: calls from the person's other companies are not taken here.";
const othersText =
  "That turn follows what others said, and only the owner's words reach from one company into another.";
/** Another company's agent changes no agents here, nor what they follow, and gets none of the stored secrets. */
const ownAlone = { setup: 'closed', team: 'closed', accounts: 'closed' } as const;

const listCompaniesWithFacts: Handler<'companies.list'> = async ({ facts }, { services, signal }) => {
  const companies = companiesHere(services);
  if (!facts) return { companies };
  const asked = companies.map(async (company) =>
    company.current ? company : { ...company, ...(await factsOf(company, signal)) },
  );
  return { companies: withStandings(await Promise.all(asked)) };
};

const openCompany: Handler<'companies.open'> = (params, { services: { host } }) => {
  const { id = null, create, start } = params;
  if (!host.openCompany || !host.app.companies) throwUnavailable('Other companies open only in the desktop app.');
  return host.openCompany(create ? { id, create, start } : { id });
};

const removeCompany: Handler<'companies.remove'> = ({ id }, { services }) => {
  const { host } = services;
  const askDesktop = host.removeCompany?.bind(host);
  if (!askDesktop || !host.app.companies) {
    throwUnavailable('Companies are removed only in the desktop app.');
  }
  const companies = listCompanies(host.app);
  const company = companies.find((each) => each.id === id);
  const isLinked = company && !company.current && mayBeLinkedElsewhere(company);
  const remove = async () => askDesktop({ id, name: company?.label, ...(isLinked && { isLinked }) });
  // The desktop never removes the only one.
  return company?.current && companies.length > 1 ? leaveWith(services, remove) : remove();
};

const callTool: Handler<'companies.tool'> = async (params, { services, scope, signal }) => {
  if (scope.kind !== 'owner') throw new OstrelError('forbidden', notFromHere);
  const { name, args = {}, agentId, agentName, runId, callId, mode, from = '', held, forPeople } = params;
  if (services.pcs.hasEmployer()) throw new OstrelError('forbidden', employeeText);
  // Who they are there says nothing of whom this company knows by the same id.
  if (forPeople && forPeople.length > 0) throw new OstrelError('forbidden', othersText);
  const label = firstChars(from.trim(), 80) || 'another company';
  const request = { name, args, agentId, agentName, runId, callId, mode };
  const caller = { kind: 'company', id: label, name: label } as const;
  return {
    ...(await services.tools.callAsGuest(request, caller, signal, { held: { ...readHeld(held), ...ownAlone } })),
  };
};

const exportSummary = 'Export a whole company, with all its passwords and cards as plain text';
const maxNameChars = 60;

/** A running company exports itself: only its runtime can read its secrets. */
const exportCompany: Handler<'companies.export'> = async ({ id, dir }, { services, extras, scope, signal }) => {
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
  const byAgent = scope.kind === 'owner' && !scope.person;
  let [secrets, secretsLeft] = [0, 0];
  const backup = await extras.portability.backup(folder, async (path) => {
    const { count, skipped } = await exportSecrets(services, { file: join(path, 'secrets.csv'), byAgent });
    [secrets, secretsLeft] = [count, skipped];
  });
  return { ...backup, secrets, ...(secretsLeft > 0 && { secretsLeft }) };
};

const importCompany: Handler<'companies.import'> = async ({ path }, { services }) => {
  const { host, paths, clock, log } = services;
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  const { companies } = host.app;
  if (!host.openCompany || !companies) throwUnavailable('Companies are imported only in the desktop app.');
  const from = backupFolderOf(path);
  const placeOf = (id: string) => join(companies.dir, id);
  const wanted = placeOf(freeCompanyId(companies.dir));
  await checkBackup({ ...paths, data: wanted, workspace: join(wanted, 'workspace') }, from);

  // Another import may have taken the id meanwhile.
  const id = freeCompanyId(companies.dir);
  mkdirSync(companies.dir, { recursive: true, mode: 0o700 });
  mkdirSync(placeOf(id), { mode: 0o700 });
  try {
    stageRestore(placeOf(id), from, clock.now(), { copy: true });
  } catch (error) {
    rmSync(placeOf(id), { recursive: true, force: true });
    throw error;
  }
  log.info('company import staged', { id, from });
  await host.openCompany({ id }).catch((cause) => {
    const text =
      'The company is on this PC now, but it did not open. Open it in the profile menu: imported again, it would be there twice.';
    throw new OstrelError('unavailable', text, { cause });
  });
  return { ok: true, id };
};

export const registerCompaniesRpc = registrar(companyMethods, {
  'companies.list': { agent: 'open', script: true, secure: true, run: listCompaniesWithFacts },
  // Another company's desktop process asks this one so to go.
  'companies.remove': { agent: 'setup', script: true, secure: true, run: removeCompany },
  'companies.export': { agent: exportsPasswords(exportSummary), script: true, secure: true, run: exportCompany },
  // The backup brings its own security settings.
  'companies.import': { agent: 'person', secure: true, run: importCompany },
  'companies.open': { agent: 'setup', secure: true, run: openCompany },
  'companies.tool': { agent: 'setup', script: true, secure: true, run: callTool },
});

type Exported = Result<'companies.export'>;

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
  return withoutEnd(firstChars(withoutEnd(line, /[. ]/), maxNameChars), /[. ]/) || 'Tamsel company';
}

/** The other PCs get what is here while this one still runs, but drop it only once it goes for certain. */
async function leaveWith<Done>(services: Services, remove: () => Promise<Done>): Promise<Done> {
  // It may have been started to leave.
  if (!services.workStop.isRemoved) await waitAtMost(meetMs, untilMet(services));
  await refuseUnheard(services);
  const { agents, pcs, sync, devices, log } = services;
  const agentsHere = agents.list().filter(({ id }) => !pcs.agentElsewhere(id));
  const handOver = async () => {
    await sync.moves.handOverAll();
    await sync.links.flush();
  };
  await waitAtMost(handOverMs, guardedAsync(log, 'linked PCs may lack the last changes', handOver));
  try {
    const done = await remove();
    await guardedAsync(log, 'linked PCs not told of the removal', () => devices.bye('left'));
    return done;
  } catch (error) {
    for (const { id } of agentsHere.filter((agent) => pcs.agentElsewhere(agent.id)))
      guarded(log, 'agent not taken back', () => agents.update(id, { deviceId: undefined }), { agentId: id });
    throw error;
  }
}

/** Without its folder, this PC could not tell the firm later. */
async function refuseUnheard(services: Services): Promise<void> {
  const { pcs, devices, workStop } = services;
  const firm = pcs.ofCompany();
  if (workStop.isRemoved || firm.length === 0 || firm.some(({ id }) => devices.isOnline(id))) return;
  await leaveFirm(services);
  const text =
    'This PC has left, but no PC of the firm can be reached to hear it. Tamsel tells it as soon as one can. Leave again to delete the company here now: the firm then hears nothing.';
  throw new OstrelError('conflict', text);
}
