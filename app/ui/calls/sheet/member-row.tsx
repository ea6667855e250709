import '../../controls/layout/list-row.css';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Check } from '../../controls/choices/checkbox.tsx';
import { Icon } from '../../controls/icon.tsx';
import { CallAvatar } from './call-avatar.tsx';
import type { CallMemberRow } from './member-rows.ts';

export function PickRow({ row, picked, onPick }: { row: CallMemberRow; picked: boolean; onPick(): void }) {
  return (
    <li>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: `Check` is the input. */}
      <label class="list-row">
        <Member row={row} />
        <Check checked={picked} onChange={onPick} />
      </label>
    </li>
  );
}

/** `action` says what a press does, or why there is none. */
export function ActionRow({ row, action, onClick }: { row: CallMemberRow; action: string; onClick?(): void }) {
  return (
    <li>
      <button type="button" class="list-row" disabled={!onClick} onClick={onClick}>
        <Member row={row} />
        <span class={onClick ? 'link' : 'count'}>{action}</span>
      </button>
    </li>
  );
}

function Member({ row: { id, kind, name, role, busy, devices } }: { row: CallMemberRow }) {
  return (
    <>
      <CallAvatar id={id} name={name} size={30} working={busy !== undefined} />
      <span class="grow">
        <b class="ellipsis">
          {name}
          {kind === 'person' && <span class="muted"> (person)</span>}
        </b>
        <small class="ellipsis">{presentTexts([role, devices]).join(' · ')}</small>
      </span>
      {busy && <Icon name="info" size={16} title={busy} />}
    </>
  );
}
