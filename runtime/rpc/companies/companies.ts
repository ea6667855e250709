import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { companiesHere, factsOf } from '../../companies/company-facts.ts';
import { leaveFirm, untilMet } from '../../devices/company/leave-firm.ts';
import { isLinkedElsewhere, withStandings } from '../../devices/company/left-companies.ts';
import { readHeld } from '../../security/gate/held-there.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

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

export const listCompaniesWithFacts: Handler<'companies.list'> = async ({ facts }, { services, signal }) => {
  const companies = companiesHere(services);
  if (!facts) return { companies };
  const asked = companies.map(async (company) =>
    company.current ? company : { ...company, ...(await factsOf(company, signal)) },
  );
  return { companies: withStandings(await Promise.all(asked)) };
};

export const openCompany: Handler<'companies.open'> = (params, { services: { host } }) => {
  const { id = null, create, start } = params;
  if (!host.openCompany || !host.app.companies) throwUnavailable('Other companies open only in the desktop app.');
  return host.openCompany(create ? { id, create, start } : { id });
};

export const removeCompany: Handler<'companies.remove'> = ({ id }, { services }) => {
  const { host } = services;
  const askDesktop = host.removeCompany?.bind(host);
  if (!askDesktop || !host.app.companies) {
    throwUnavailable('Companies are removed only in the desktop app.');
  }
  const companies = listCompanies(host.app);
  const company = companies.find((each) => each.id === id);
  const isLinked = company && !company.current && isLinkedElsewhere(company);
  const remove = async () => askDesktop({ id, name: company?.label, ...(isLinked && { isLinked }) });
  // The desktop never removes the only one.
  return company?.current && companies.length > 1 ? leaveWith(services, remove) : remove();
};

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

export const callTool: Handler<'companies.tool'> = async (params, { services, scope, signal }) => {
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
