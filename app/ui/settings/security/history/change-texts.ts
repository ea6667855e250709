import type { ChangeAuthor, SecurityChange } from '../../../../../common/records/security-change.ts';
import { unknownAuthors } from '../../../../../common/records/security-change.ts';
import { modeCards } from '../../../../../common/security/security-modes.ts';
import { permissionLabels } from '../../../../../common/security/security-settings.ts';
import { parseSecurityTextPath } from '../../../../../common/security/security-topics.ts';
import { capitalized, oneLine } from '../../../../../common/text/cut-text.ts';
import { pcText } from '../../../foundation/pc-text.ts';

const fieldLabels = new Map(
  Object.entries({
    ...permissionLabels,
    securityMode: 'Mode',
    mode: 'Mode',
    pcAccess: pcText('Access to this PC'),
    forEveryAgent: 'For every agent',
    libraryPublish: 'Share in the public library',
    readFolders: 'Chosen folders for reading',
    writeFolders: 'Chosen folders for changes',
    computerApps: 'Chosen apps',
    webDomains: 'Chosen sites',
  }),
);

const valueLabels = new Map(
  Object.entries({
    trust: 'Trust AI',
    secure: 'Secure',
    yes: 'Yes',
    ask: 'Ask',
    no: 'No',
    all: 'Everywhere',
    chosen: 'Chosen',
    on: 'On',
    off: 'Off',
    whole: 'Full access',
    careful: 'Careful',
    shared: 'You too',
    team: 'Only the team',
  }),
);

const sourceNames = new Map([
  [unknownAuthors.settingsFile, 'Direct file edit or a linked PC'],
  [unknownAuthors.textFile, 'Direct file edit'],
  [unknownAuthors.command, pcText('Command on this PC (no agent named)')],
  [unknownAuthors.whileAway, 'Unknown'],
]);

export function changeFieldLabel(field: string): string {
  const text = parseSecurityTextPath(field);
  if (text) return pcText(`${permissionLabels[text.topic]} – text (${modeCards[text.mode].title})`);
  const key = field.replace(/^(security|topic|trust|secure)[.:/]((trust|secure)[.:/])?/, '');
  return pcText(fieldLabels.get(key) ?? capitalized(key.replace(/([a-z])([A-Z])/g, '$1 $2')));
}

export function changeValue(value: string): string {
  return valueLabels.get(value) ?? `"${oneLine(value)}"`;
}

export function changePreview({ from, to }: Pick<SecurityChange, 'from' | 'to'>): string {
  return `${changeValue(from)} → ${changeValue(to)}`;
}

export function isFreeTextChange({ from, to }: Pick<SecurityChange, 'from' | 'to'>): boolean {
  return [from, to].some((value) => value !== '' && !valueLabels.has(value));
}

/** The start of the line that says where a change came from, and the name that ends it. */
export function changeSource({ kind, name }: ChangeAuthor): { lead: string; name: string } {
  if (kind !== 'other') return { lead: `Changed by: ${capitalized(kind)} · `, name };
  return { lead: 'Source: ', name: sourceNames.get(name) ?? (name.trim() || 'Unknown') };
}
