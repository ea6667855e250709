import type { ComponentChildren } from 'preact';
import { broughtInBy } from '../../../../../common/devices/brought-in.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { firstListed } from '../../../../../common/text/first-listed.ts';
import { listText, presentTexts } from '../../../../../common/text/present-texts.ts';
import { confirmWithChecks } from '../../../controls/layers/ask.ts';
import { relativeTime } from '../../../controls/time-texts.ts';
import { accountList } from '../../../data/models.ts';
import { activeAgentList, peopleList } from '../../../data/organisation.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { makeNewCompanyId } from '../pairing/new-company-id.ts';
import { stillHasText } from './device-texts.ts';

interface Removal {
  /** Who let the others in. */
  through: string;
  title: string;
  body: string;
  confirmLabel: string;
  beside?: ComponentChildren;
  /** PCs that it had removed: a stolen one removes those that would remove it. */
  disputed?: DeviceView['disputed'];
}

/** What the person chose. */
interface Chosen {
  /** Of the devices that had been let in, those that go too. */
  also: string[];
  /** The disputed ones that the person still has. */
  back: string[];
}

const kinds = { pc: 'PC', phone: 'Phone', browser: 'Browser' };
const newId = {
  value: 'new-company-id',
  label: 'Make a new Company ID',
  hint: 'Removed devices keep the old one, and could answer in the company’s place. All codes change: the Company ID and everybody’s My ID',
};

/** So many are chosen one by one. A thief may make up hundreds, which go with one tick. */
const few = 10;

/** Those that were never linked here are listed as one: a removed device may have made them up. */
function groupsOf(left: readonly DeviceView[]) {
  const unseen = left.filter(({ lastSeenAt }) => lastSeenAt === undefined);
  const strangers = unseen.length > few ? unseen : [];
  const known = left.filter((device) => !strangers.includes(device));
  const groups = [
    { value: 'strangers', label: `${strangers.length} devices that have never linked here`, devices: strangers },
    { value: 'known', label: `All ${known.length} of the following`, devices: known.length > few ? known : [] },
  ];
  return { known, groups: groups.filter(({ devices }) => devices.length > 0) };
}

/**
 * Asks before somebody is removed, and which of the devices go with them that theirs had let into the company. `remove` says
 * whether it worked: only then, the company gets a new ID if the person wishes.
 */
export async function askRemoval(
  { through, disputed = [], ...removal }: Removal,
  theirs: readonly DeviceView[],
  devices: readonly DeviceView[],
  remove: (chosen: Chosen) => Promise<unknown>,
): Promise<void> {
  const others = devices.filter(({ self, status }) => !self && status !== 'revoked');
  const left = broughtInBy(
    others,
    theirs.flatMap(({ n }) => n ?? []),
  );
  // A browser is signed in, and holds no key of the company.
  const renews = theirs.some(({ kind }) => kind !== 'browser') && canCall('remote.newCompanyId') ? [newId] : [];
  const { known, groups } = groupsOf(left);
  const goesToo = known.map(({ id, name, kind, userName, pairedAt }) => {
    const since = pairedAt === undefined ? undefined : `Joined ${relativeTime(pairedAt)}`;
    return { value: id, label: name, hint: presentTexts([kinds[kind], userName, since]).join(' · ') };
  });
  const comesBack = disputed.map((pc) => {
    return { value: pc.id, label: stillHasText(pc), hint: `${through} removed it. Ticked, it may link again` };
  });
  const note = left.length > 0 ? `${through} let these in. Tick what goes too:` : undefined;
  const checks = [...groups, ...goesToo, ...comesBack, ...renews];
  const body = presentTexts([removal.body, workThere(theirs), staysThere(theirs)]).join(' ');
  const asked = { ...removal, body, note, checks: checks.length > 0 ? checks : undefined, danger: true };
  const ticked = await confirmWithChecks(asked);
  if (!ticked) return;
  const tickedOf = (rows: readonly { value: string }[]) =>
    rows.flatMap(({ value }) => (ticked.includes(value) ? value : []));
  const inGroups = groups.flatMap(({ value, devices: all }) => (ticked.includes(value) ? all.map(({ id }) => id) : []));
  const isRemoved = await remove({ also: [...inGroups, ...tickedOf(goesToo)], back: tickedOf(comesBack) });
  if (isRemoved && ticked.includes(newId.value)) await makeNewCompanyId();
}

function workThere(removed: readonly DeviceView[]): string | undefined {
  const there = activeAgentList.value.filter(({ deviceId }) => removed.some(({ id }) => id === deviceId));
  if (there.length === 0) return undefined;
  const [work, go] = there.length === 1 ? ['works', 'goes'] : ['work', 'go'];
  return `${firstListed(there.map(({ name }) => name))} ${work} there, and ${go} on at another PC.`;
}

/** What no removal takes back: the PC's copy of the company, and a sign-in that somebody there has copied. */
function staysThere(removed: readonly DeviceView[]): string | undefined {
  if (!removed.some(({ kind }) => kind === 'pc')) return undefined;
  const copy = 'What a PC already has of the company can still be read on it.';
  const hasPlans = (id: string | undefined) => !id || peopleList.value.find((one) => one.id === id)?.scopes.plans;
  const plans = accountList.value.filter(({ auth, thisPcOnly }) => auth === 'cli' && !thisPcOnly);
  if (plans.length === 0 || !removed.some((device) => device.kind === 'pc' && hasPlans(device.personId))) return copy;
  const names = listText([...new Set(plans.map(({ label }) => label))]);
  return `${copy} Copies of the sign-ins of ${names} may go on working there. To end those, choose “Sign out of all devices” on the provider’s website, then sign in here again.`;
}
