import { countOf, cutText, cutTrimmed } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { dotted, joined, section } from '../../../common/text/wording.ts';
import { modelUsesLine } from '../../models/uses/model-uses.ts';
import type { AppStatusFacts } from './app-status-facts.ts';
import { fitList } from './fit-list.ts';

type Fact<Key extends keyof AppStatusFacts> = NonNullable<AppStatusFacts[Key]>;

const maxChars = 1650;

export function appStatusText(facts: AppStatusFacts): string {
  const text = section('## App status (live)', appStatusLines(facts));
  return cutTrimmed(text, maxChars);
}

function appStatusLines(facts: AppStatusFacts): string[] {
  const { onboarding, spaces, agents, accounts, models, uses, routing, linkedPcs, phones, bridges } = facts;
  const spaceNames = spaces?.map(({ name, kind }) => `${short(name)} (${kind})`);
  const accountNames = accounts?.map(
    ({ label, provider, state, plan, hold }) =>
      `${label} (${joined(', ', [provider, state, plan && `plan ${plan}`, hold])})`,
  );
  const pcNames = linkedPcs?.map(({ name, online }) => `${short(name)} (${online ? 'online' : 'offline'})`);
  const bind = phones?.bind && `browsers reach this PC over ${phones.bind}`;
  return presentTexts([
    onboarding && `- First run: ${onboarding.completed ? 'finished' : 'not finished'}`,
    spaceNames && fitList('- Spaces: ', spaceNames, 150),
    agents && agentsLine(agents),
    accountNames && fitList('- Accounts: ', accountNames, 320, '; ', 'none connected'),
    models && cutText(modelsLine(models), 130),
    uses && cutText(`- ${modelUsesLine(uses)}`, 300),
    routing && `- Routing: cost mode ${routing.costMode} · paid use ${routing.paidFallback ? 'on' : 'off'}`,
    pcNames && fitList('- Linked PCs: ', pcNames, 130),
    phones && cutText(dotted([`- Paired phones/browsers: ${phones.paired}`, bind]), 100),
    bridges && cutText(bridgesLine(bridges), 90),
  ]);
}

function short(name: string): string {
  return cutText(name, 32);
}

function agentsLine({ active, bySpace }: Fact<'agents'>): string {
  const start = `- Agents: ${active} active`;
  const [first] = bySpace;
  if (!first?.space) return cutText(start + managersSuffix(first?.managers ?? []), 230);
  const groups = bySpace.map(({ space, count, managers }) => `${short(space)} ${count}${managersSuffix(managers)}`);
  return fitList(`${start} – `, groups, 230, ' · ');
}

function managersSuffix(names: string[]): string {
  if (names.length === 0) return '';
  const rest = names.length > 2 ? ` +${names.length - 2}` : '';
  return ` (${names.length > 1 ? 'managers' : 'manager'} ${names.slice(0, 2).map(short).join(', ')}${rest})`;
}

function modelsLine({ strong, other }: Fact<'models'>): string {
  if (strong.length > 0) return `- Strong model: usable – ${strong.slice(0, 3).map(short).join(', ')}`;
  return `- Strong model: none usable (${other.length > 0 ? `usable: ${other.slice(0, 2).join(', ')}` : 'no model usable'})`;
}

function bridgesLine(messengers: Fact<'bridges'>): string {
  const texts = messengers.map(({ name, statuses }) => {
    if (statuses.length === 0) return `${name} off`;
    const counts = [...new Set(statuses)].map((one) => `${statuses.filter((each) => each === one).length} ${one}`);
    return `${name} on – ${countOf(statuses.length, 'chat')} (${counts.join(', ')})`;
  });
  return `- Chat bridges: ${texts.join('; ')}`;
}
