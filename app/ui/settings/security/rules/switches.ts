import { feedbackPermission, otherPcsPermission } from '../../../../../common/security/effective-security.ts';
import type {
  GateCapability,
  SecurityMode,
  SecuritySettings,
} from '../../../../../common/security/security-settings.ts';
import { permissionHints, permissionLabels } from '../../../../../common/security/security-settings.ts';
import type { Choice } from '../../../controls/choices/arrow-choice.ts';
import { pcText } from '../../../foundation/pc-text.ts';

export type SwitchKey = GateCapability | 'pcUse';

export const modeHints: Record<SecurityMode, string> = {
  trust:
    'The team works everywhere and decides itself, guided by the agreements below. A switch set to Ask waits for you. What fails in Tamsel it reports to the maker, in its own words.',
  secure: 'The team works freely in its own folders. For everything set to Ask, the app asks you first.',
};

export const closedMoneyHint =
  'The app blocks your stored cards and buttons that surely pay or order. Before one that may, it asks you.';

const switchHints = { ...permissionHints, otherPcs: pcText(permissionHints.otherPcs) };

export function switchHint(mode: SecurityMode, key: SwitchKey, value: string): string {
  if (key === 'pcUse') {
    const meaning =
      value === 'team'
        ? pcText("This PC is the team's own machine: it sets it up and cleans it as it needs.")
        : pcText('You work on this PC too: the team treats your files, apps and windows as yours.');
    return `${meaning} This chooses the standard texts of "${pcText(permissionLabels.computer)}" and "${permissionLabels.write}"; a text you wrote yourself stays.`;
  }
  if (mode === 'secure' && key === 'commands' && value === 'yes')
    return 'Open: commands run without asking and can read any file or send data anywhere this user can, including keys';
  return switchHints[key];
}

const yesOrAsk = { yes: 'Yes', ask: 'Ask' };
const folders = { all: 'Everywhere', chosen: 'Chosen folders' };
const ownOptions: Partial<Record<SwitchKey, Record<string, string>>> = {
  pcUse: { shared: 'You too', team: 'Only the team' },
  read: folders,
  write: folders,
  computer: { yes: 'All apps', chosen: 'Chosen apps', ask: 'Ask' },
  web: { yes: 'All sites', chosen: 'Chosen sites', ask: 'Ask' },
  otherPcs: { ...yesOrAsk, no: 'No' },
  feedback: { ...yesOrAsk, no: 'No' },
};

export function switchOptions(key: SwitchKey): Choice<string>[] {
  return Object.entries(ownOptions[key] ?? yesOrAsk).map(([value, label]) => ({ value, label }));
}

export function optionLabel(key: SwitchKey, value: string): string {
  return switchOptions(key).find((option) => option.value === value)?.label ?? value;
}

export function switchValue(section: SecuritySettings, key: SwitchKey): string {
  if (key === 'otherPcs') return otherPcsPermission(section);
  if (key === 'feedback') return feedbackPermission(section);
  return key === 'pcUse' ? pcUseChoice(section) : section[key];
}

export function pcUseChoice({ pcUse }: SecuritySettings): 'shared' | 'team' {
  return pcUse === 'team' ? 'team' : 'shared';
}
