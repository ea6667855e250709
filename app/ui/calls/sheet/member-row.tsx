import '../../controls/choices/check.css';
import '../../controls/layout/list-row.css';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Icon } from '../../controls/icon.tsx';
import { CallAvatar } from './call-avatar.tsx';
import type { CallMemberRow } from './member-rows.ts';

interface MemberRowProps {
  row: CallMemberRow;
  picked?: boolean;
  /** What a tap does, or why it does nothing; without it the row is a checkbox. */
  action?: string;
  onClick?(): void;
}

export function MemberRow({ row, picked = false, action, onClick }: MemberRowProps) {
  const { id, kind, name, role, busy, devices } = row;
  const meaning = action === undefined ? ({ role: 'checkbox', 'aria-checked': picked } as const) : {};
  return (
    <li>
      <button type="button" class="list-row" disabled={!onClick} onClick={onClick} {...meaning}>
        <CallAvatar id={id} name={name} size={30} working={busy !== undefined} />
        <span class="grow">
          <b class="ellipsis">
            {name}
            {kind === 'person' && <span class="muted"> (person)</span>}
          </b>
          <small class="ellipsis">{presentTexts([role, devices]).join(' · ')}</small>
        </span>
        {busy && <Icon name="info" size={16} title={busy} />}
        {action === undefined ? (
          <input class="check" type="checkbox" checked={picked} tabIndex={-1} aria-hidden="true" />
        ) : (
          <span class={onClick ? 'link' : 'count'}>{action}</span>
        )}
      </button>
    </li>
  );
}
