import type { Agent } from '../../../../common/records/agent.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import { listCompanies } from '../../../../machine/companies/companies.ts';
import { linkedPcs } from '../../../devices/linked-pcs.ts';
import type { ReachablePhone } from '../../../devices/phones/list-phones.ts';
import type { Services } from '../../../services.ts';
import { firstOf } from './first-of.ts';

const maxNamed = 6;

const phoneStates = {
  on: 'phone use on',
  off: 'phone use off – the app shows the person how to turn it on',
  away: 'not connected right now',
};

export function companiesAndPcsLine(services: Services, agent: Agent, tools: ReadonlySet<string>): string {
  const companies = listCompanies(services.host.app).map(
    ({ label, current }) => cleanName(label) + (current ? ' (this one)' : ''),
  );
  const pcs = linkedPcs(services).map(({ n, name, online }) =>
    joined(' ', [n?.toString(), name, online ? '(online)' : '(offline)']),
  );
  if (companies.length < 2 && pcs.length === 0) return '';
  const call =
    companies.length > 1 && tools.has('tools.call')
      ? ' – tools.call with company: "<name>" runs a tool in another one'
      : '';
  const meanwhile = hasOtherHome(services, agent)
    ? 'a PC I am at home on goes on with me from my complete record'
    : "I wait for it – agents.update homes names the PCs that go on with me ([] = all of the person's own)";
  return `${dotted([
    companies.length > 0 && `Companies on this PC: ${firstOf(companies, maxNamed)}${call}`,
    pcs.length > 0 &&
      `Linked PCs: ${firstOf(pcs, maxNamed)} – my record goes with me to the PC I work on; while mine is off ${meanwhile}`,
  ])}.`;
}

function hasOtherHome({ pcs }: Services, agent: Agent): boolean {
  const selfId = pcs.self()?.id;
  const homes = agent.homes ?? [selfId, ...pcs.own().map(({ id }) => id)];
  return homes.some((id) => id && id !== (agent.deviceId ?? selfId));
}

export function phonesLine(phones: ReachablePhone[]): string {
  if (phones.length === 0) return '';
  return `${joined('; ', [
    `Linked phones: ${firstOf(phones.map(phoneLabel), 3)} – phone.* works on a phone whose phone use is on (an ADB phone always)`,
    phones.some(({ pc }) => pc) && 'one on another PC with device: that PC',
    phones.some(({ via }) => via === 'app') && 'phone.say with ask: true asks the person for a moment of theirs',
  ])}.`;
}

function phoneLabel({ name, via, use = 'away', pc }: ReachablePhone): string {
  const elsewhere = pc && `on ${cleanName(pc)}`;
  const adb = elsewhere ? `over ADB, ${elsewhere}` : 'over ADB on this PC';
  return `${cleanName(name)} (${via === 'adb' ? adb : `the person's, Tamsel app, ${elsewhere || phoneStates[use]}`})`;
}
