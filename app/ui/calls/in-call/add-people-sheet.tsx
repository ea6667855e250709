import { useState } from 'preact/hooks';
import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { rosterLabel } from '../labels/call-agents.ts';
import { MemberPicker } from '../sheet/member-picker.tsx';
import { ActionRow } from '../sheet/member-row.tsx';
import { callMemberRows } from '../sheet/member-rows.ts';
import { SheetFrame, type SheetProps } from '../sheet/sheet-frame.tsx';
import { inviteToCall, setAgentRole } from '../state/call-actions.ts';

export function AddPeopleSheet({ state, ...sheet }: SheetProps & { state: LiveCallState }) {
  return (
    <SheetFrame {...sheet} title="Add to the call">
      {sheet.open && <People state={state} />}
    </SheetFrame>
  );
}

function People({ state }: { state: LiveCallState }) {
  const [wholeSystem, setWholeSystem] = useState(false);
  const { callId, conversationId } = state;
  const chat = chatsById.get(conversationId);
  const rows = callMemberRows(chat);
  const ringable = new Set(rows.filter(({ kind }) => kind === 'person').map(({ id }) => id));
  const isPrivate = chat !== undefined && isDirectChat(chat);

  function add(id: string, kind: 'agent' | 'person', tap: 'in' | 'invite'): void {
    if (tap === 'in') void setAgentRole(callId, id, 'in');
    else void inviteToCall(callId, kind === 'agent' ? { agents: [id] } : { people: [id] });
  }

  return (
    <>
      <MemberPicker chatRows={rows} wholeSystem={wholeSystem} onWholeSystem={isPrivate ? undefined : setWholeSystem}>
        {(row) => {
          const { label, tap } = rosterLabel(state, row, ringable);
          return (
            <ActionRow key={row.id} row={row} action={label} onClick={tap && (() => add(row.id, row.kind, tap))} />
          );
        }}
      </MemberPicker>
      {isPrivate && <small>This is a private 1:1 call. To add others, start a group call.</small>}
      {!isPrivate && wholeSystem && (
        <small>An agent you add also joins this chat. A person must be in the chat first.</small>
      )}
    </>
  );
}
