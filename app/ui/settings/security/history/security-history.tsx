import './change-row.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import {
  type ChangeAuthor,
  type SecurityChange,
  unknownAuthors,
} from '../../../../../common/records/security-change.ts';
import { modeCards } from '../../../../../common/security/security-modes.ts';
import { permissionLabels } from '../../../../../common/security/security-settings.ts';
import { parseSecurityTextPath } from '../../../../../common/security/security-topics.ts';
import { capitalized, countOf, oneLine } from '../../../../../common/text/cut-text.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { fullTime, relativeTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { routeHash } from '../../../foundation/routes/route.ts';
import { ListState } from '../../list-state.tsx';
import { settingLabel } from '../../setting-rows.ts';

const fieldLabels = new Map(
  Object.entries({
    ...permissionLabels,
    securityMode: 'Mode',
    mode: 'Mode',
    pcAccess: pcText('Access to this PC'),
    forEveryAgent: 'For every agent',
    libraryPublish: settingLabel('library.publish'),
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

interface HistoryProps {
  /** The history is read again whenever one of these changes. */
  changeToken: string;
  texts: unknown;
}

const shownAtFirst = 8;
const whatItIs = 'Who changed which security setting or text, and when';
const itsLimits =
  'This local history keeps the latest 50 entries and up to 600 characters per value. This covers security switches, library sharing and agreement texts, not every security event. File edits are not attributed to a person or agent; a person entry identifies the session, not who operated it. Quick edits may appear as one. The history is not tamper-proof.';

export function SecurityHistory(props: HistoryProps) {
  const [open, setOpen] = useState(false);
  if (open) return <OpenHistory {...props} />;
  const show = (
    <Button variant="ghost" onClick={() => setOpen(true)}>
      Show history
    </Button>
  );
  return <SettingsGroup title="Changes" hint={whatItIs} actions={show} />;
}

function OpenHistory({ changeToken, texts }: HistoryProps) {
  const [all, setAll] = useState(false);
  const now = useNow(60_000);
  const { data: changes, error, loading, reload } = useLoad(() => rpc.call('settings.securityLog'), []);
  const first = useRef(true);
  useEffect(() => {
    if (!first.current) void reload();
    first.current = false;
  }, [changeToken, texts]);

  const evicted = changes?.[0]?.evictedTotal;
  return (
    <SettingsGroup title="Changes" hint={`${whatItIs}. ${itsLimits}`}>
      <ListState loading={loading} error={error} empty={changes?.length === 0}>
        No changes yet.
      </ListState>
      {changes?.slice(0, all ? undefined : shownAtFirst).map((change) => (
        <ChangeRow key={`${change.at} ${change.field}`} change={change} now={now} />
      ))}
      {!all && changes && changes.length > shownAtFirst && (
        <div class="setting">
          <Button onClick={() => setAll(true)}>Show all {changes.length}</Button>
        </div>
      )}
      {!!evicted && (
        <EmptyState>
          At least {countOf(evicted, 'older entry was', 'older entries were')} removed to keep this history within its
          limit.
        </EmptyState>
      )}
    </SettingsGroup>
  );
}

function ChangeRow({ change, now }: { change: SecurityChange; now: number }) {
  const [open, setOpen] = useState(false);
  const { at, field, by, from, to, fromLength, toLength } = change;
  const opens = isFreeTextChange(change);
  const label = changeFieldLabel(field);
  const preview = changePreview(change);
  const { lead, name } = changeSource(by);
  const agentId = by.kind === 'agent' ? by.id : undefined;

  const toggle = (
    <button type="button" class="touch-target" aria-expanded={open} onClick={() => setOpen(!open)}>
      <span aria-hidden="true">{open ? '▾' : '▸'}</span> {label}
    </button>
  );
  const facts = (
    <>
      <span>
        {lead}
        {agentId ? <a href={routeHash({ view: 'team', agentId })}>{name}</a> : name}
      </span>
      {(fromLength || toLength) && (
        <span>Only the beginning of long values is shown. A change beyond it may not be visible here.</span>
      )}
      {!open && (
        <span class="ellipsis" title={opens ? preview : undefined}>
          {preview}
        </span>
      )}
    </>
  );
  const values = (
    <dl>
      <dt>Before</dt>
      <dd>{from || '(empty)'}</dd>
      <dt>After</dt>
      <dd>{to || '(empty)'}</dd>
    </dl>
  );
  return (
    <SettingsRow class="change-row" label={opens ? toggle : label} hint={facts} below={open && values}>
      <small title={fullTime(at)}>{relativeTime(at, now)}</small>
    </SettingsRow>
  );
}

function changeFieldLabel(field: string): string {
  const text = parseSecurityTextPath(field);
  if (text) return pcText(`${permissionLabels[text.topic]} – text (${modeCards[text.mode].title})`);
  const key = field.replace(/^(security|topic|trust|secure)[.:/]((trust|secure)[.:/])?/, '');
  return pcText(fieldLabels.get(key) ?? capitalized(key.replace(/([a-z])([A-Z])/g, '$1 $2')));
}

function changeValue(value: string): string {
  return valueLabels.get(value) ?? `"${oneLine(value)}"`;
}

function changePreview({ from, to }: Pick<SecurityChange, 'from' | 'to'>): string {
  return `${changeValue(from)} → ${changeValue(to)}`;
}

function isFreeTextChange({ from, to }: Pick<SecurityChange, 'from' | 'to'>): boolean {
  return [from, to].some((value) => value !== '' && !valueLabels.has(value));
}

/** The start of the line that says where a change came from, and the name that ends it. */
function changeSource({ kind, name }: ChangeAuthor): { lead: string; name: string } {
  if (kind !== 'other') return { lead: `Changed by: ${capitalized(kind)} · `, name };
  return { lead: 'Source: ', name: sourceNames.get(name) ?? (name.trim() || 'Unknown') };
}
