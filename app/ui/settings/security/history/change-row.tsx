import { useState } from 'preact/hooks';
import type { SecurityChange } from '../../../../../common/records/security-change.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { fullTime, relativeTime } from '../../../controls/time-texts.ts';
import { routeHash } from '../../../foundation/routes/route.ts';
import { changeFieldLabel, changePreview, changeSource, isFreeTextChange } from './change-texts.ts';
import './change-row.css';

export function ChangeRow({ change, now }: { change: SecurityChange; now: number }) {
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
