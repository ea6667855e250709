import { attempt } from '../../../../common/attempt.ts';
import { transports } from '../../../../common/connectors/transports.ts';
import { accountReady } from '../../../../common/models/accounts/blocked.ts';
import { runnableAccounts } from '../../../../common/models/accounts/runnable-accounts.ts';
import { isMediaProvider, providerName } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { appName } from '../../../../common/records/connected-app.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { dotted, joined, section } from '../../../../common/text/wording.ts';
import { listCompanies } from '../../../../machine/companies/companies.ts';
import { linkedPcs } from '../../../devices/linked-pcs.ts';
import { listPhones, type ReachablePhone } from '../../../devices/phones/list-phones.ts';
import type { Services } from '../../../services.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import type { Reader } from '../../../visibility/readers.ts';

const gib = 2 ** 30;
const maxNamed = 6;

const phoneStates = {
  on: 'phone use on',
  off: 'phone use off – the app shows the person how to turn it on',
  away: 'not connected right now',
};

/** What changes about the machine from hour to hour. A line whose source cannot be read is left out. */
export function liveEnvironment(
  services: Services,
  agent: Agent,
  tools: ReadonlySet<string>,
  { isOwner }: Reader,
  freeBytes = freeDiskBytes,
): string {
  const ofOwner = [
    () => services.status.line(freeBytes),
    () => diskLine(freeBytes(services.paths.data)),
    () => enginesLine(services.accounts.list()),
    () => companiesAndPcsLine(services, agent, tools),
    () => tools.has('phone.ui_tree') && phonesLine(listPhones(services)),
    () => signInLine(services.accounts.list(), tools.has('accounts.sign_in')),
  ];
  const writers = [...(isOwner ? ofOwner : []), () => appsLine(services, tools, isOwner)];
  return section('## My environment now', presentTexts(writers.map((write) => attempt(write))));
}

function diskLine(free: number): string {
  if (free >= 2 * gib) return '';
  const shown = (Math.floor((free / gib) * 10) / 10).toFixed(1);
  return `This PC's disk has only ${shown} GB free. I make room before it is full – temp files, caches and build output that rebuilds itself – and keep everyone's work and data.`;
}

function enginesLine(accounts: Account[]): string {
  const names = runnableAccounts(accounts)
    .filter((account) => accountReady(account) && !isMediaProvider(account.provider))
    .map(({ provider }) => providerName(provider));
  const counted = [...new Set(names)].map((name) => {
    const count = names.filter((other) => other === name).length;
    return count > 1 ? `${name} (${count} accounts)` : name;
  });
  return names.length > 0 ? `Engines connected in this Tamsel system: ${counted.join(', ')}.` : '';
}

function signInLine(accounts: Account[], canSignIn: boolean): string {
  const refused = accounts.filter(({ enabled, state }) => enabled && state === 'needs_login');
  const plans = refused
    .filter(({ auth }) => auth === 'cli')
    .map(({ label, email, provider, id }) => `${cleanName(label, email)} (${provider}${canSignIn ? `, ${id}` : ''})`);
  // No page gives these their access back.
  const keys = refused.filter(({ auth }) => auth !== 'cli').map(({ label }) => cleanName(label));
  const how = canSignIn ? ' – accounts.sign_in starts the official sign-in' : '';
  return presentTexts([
    plans.length > 0 && `Accounts needing sign-in: ${firstOf(plans, 3)}${how}.`,
    keys.length > 0 && `Refused keys: ${firstOf(keys, 3)} – the person enters others in Settings › Models.`,
  ]).join(' ');
}

/** "a, b +3 more" */
function firstOf(items: readonly string[], max: number): string {
  return items.slice(0, max).join(', ') + (items.length > max ? ` +${items.length - max} more` : '');
}

/** The apps that can be called now, and of whose tools the agent's mode leaves it some. Their names are accounts of the owner's. */
function appsLine({ apps }: Services, tools: ReadonlySet<string>, named: boolean): string {
  const usable = apps.usable();
  const names = apps
    .list()
    .filter(({ id }) => usable.includes(id) && [...tools].some((tool) => tool.startsWith(`app.${id}.`)))
    .map((app) => {
      const name = `${transports[app.transport].namedByAddress ? 'Mailbox ' : ''}${appName(app)}`;
      return named ? `${name} (app.${app.id}.*)` : `app.${app.id}.*`;
    });
  const find = tools.has('tools.find') ? ' tools.find finds their tools;' : '';
  return names.length > 0 ? `Connected apps: ${firstOf(names, 6)} –${find} another service: skill connect-apps.` : '';
}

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
