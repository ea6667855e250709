import { useState } from 'preact/hooks';
import type { VoiceEngineId } from '../../../../common/records/voice-offer.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { chatPartner, isWithPerson } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import { authorName } from '../../data/organisation.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo, route } from '../../foundation/routes/router.ts';
import { AudioLine } from '../audio/audio-line.tsx';
import { openCall } from '../page/calls-page-actions.ts';
import { type CallEngines, callEngines, chosenVoiceEngine, nextVoice, setVoiceEngine } from '../state/call-engines.ts';
import { demoCalls } from '../state/demo-mark.ts';
import { startCall } from '../state/start-call.ts';
import { CallAvatar } from './call-avatar.tsx';
import { MemberPicker } from './member-picker.tsx';
import { PickRow } from './member-row.tsx';
import { callMemberRows } from './member-rows.ts';
import { SheetFrame, type SheetProps } from './sheet-frame.tsx';
import { callLabel, whoSpeaksLine } from './sheet-texts.ts';

interface CallSheetProps extends SheetProps {
  chat?: Chat;
  /** Begins with the whole company instead of the chat's members. */
  wholeSystem?: boolean;
}

const facesShown = 5;

/** Where a call is started. */
export function CallSheet(props: CallSheetProps) {
  // Each opening begins afresh.
  return props.open ? <OpenSheet key={props.chat?.id} {...props} /> : null;
}

function OpenSheet({ chat, wholeSystem: startsWhole = !chat, onClose, ...frame }: CallSheetProps) {
  const [wholeSystem, setWholeSystem] = useState(startsWhole);
  const [picked, setPicked] = useState<string[]>([]);
  const [busy, run] = useBusyAction();
  const { data: engines } = useLoad(() => callEngines(chat?.id), []);

  const rows = callMemberRows(chat);
  const partner = chat && chatPartner(chat);
  const isDirect = chat?.settings.direct === true && partner !== undefined;
  const agents = wholeSystem ? ownAgentList.value.length : rows.filter(({ kind }) => kind === 'agent').length;
  const isAmongPeople = isDirect && isWithPerson(chat);
  const label = callLabel({
    name: partner && authorName(partner.memberId),
    wholeSystem,
    picked: picked.map(authorName),
  });
  const deaf = !isAmongPeople && engines && nextVoice(engines) === 'talker' ? engines.deaf : undefined;
  const speakers = whoSpeaksLine(agents, picked.length);
  const faces = picked.length > 0 ? picked : wholeSystem || isDirect ? [] : rows.map(({ id }) => id);
  const disabled = busy || (!wholeSystem && rows.length === 0 && picked.length === 0);

  function toggle(id: string): void {
    setPicked(picked.includes(id) ? picked.filter((other) => other !== id) : [...picked, id]);
  }

  function changeScope(on: boolean): void {
    setWholeSystem(on);
    setPicked([]);
  }

  async function start(): Promise<void> {
    if (disabled) return;
    const scope =
      picked.length > 0
        ? ({ kind: 'pick', members: picked } as const)
        : wholeSystem
          ? ({ kind: 'system' } as const)
          : undefined;
    const chatId = await run(() => startCall({ conversationId: chat?.id ?? '', scope }), 'Call not started');
    if (!chatId) return;
    onClose();
    if (chatId !== chat?.id) (route.peek().view === 'calls' ? openCall : goTo.chat)(chatId);
  }

  const title = isDirect ? label : chat && !wholeSystem ? `Call · ${chatTitle(chat)}` : 'Call';
  return (
    <SheetFrame {...frame} onClose={onClose} title={title} onEnter={start}>
      {faces.length > 0 && (
        <div class="call-faces-picked">
          {faces.slice(0, facesShown).map((id) => (
            <CallAvatar key={id} id={id} name={authorName(id)} size={36} />
          ))}
          <span class="ellipsis">{listText(faces.map(authorName))}</span>
        </div>
      )}
      {speakers && (
        <p class="speakers-line">
          <Icon name="sparkle" size={14} />
          {speakers}
        </p>
      )}
      {!isDirect && (
        <MemberPicker chatRows={rows} wholeSystem={wholeSystem} onWholeSystem={changeScope}>
          {(row) => <PickRow key={row.id} row={row} picked={picked.includes(row.id)} onPick={() => toggle(row.id)} />}
        </MemberPicker>
      )}
      <div class="call-lines">
        <AudioLine />
        {engines &&
          !isAmongPeople &&
          (engines.note ? <p role="status">{engines.note}</p> : <EngineLine {...engines} />)}
        {deaf && <DeafNote why={deaf} />}
      </div>
      <Button large variant="primary" icon="phone" class="start-call" disabled={disabled} busy={busy} onClick={start}>
        <span class="ellipsis">{label}</span>
      </Button>
      {demoCalls.value && <p class="muted">Demo call – nothing rings.</p>}
    </SheetFrame>
  );
}

function DeafNote({ why }: { why: string }) {
  return (
    <p role="status">
      {why}{' '}
      {canCall('settings.update') && (
        <button type="button" class="link touch-target" onClick={() => goTo.settings('models', 'stt')}>
          Open the settings
        </button>
      )}
    </p>
  );
}

/** The voice that the call will have, and the others. */
function EngineLine({ engines, auto }: CallEngines) {
  const { button, popover } = usePopover();
  const picked = chosenVoiceEngine.value;
  const isAuto = picked === undefined;
  const chosen = engines.find(({ id }) => id === (picked ?? auto));
  const pick = (engine?: VoiceEngineId) => void setVoiceEngine(engine);
  const title = 'Voice for this call';
  const items = engines.map(({ id, label, available, why }) => ({
    label,
    description: available ? (id === auto ? 'Auto picks this one' : undefined) : (why ?? 'Not available now'),
    checked: !isAuto && id === picked,
    disabled: !available,
    onSelect: () => pick(id),
  }));
  const byItself = {
    label: 'Auto',
    description: 'The first that can run (Settings → Calls)',
    checked: isAuto,
    onSelect: () => pick(),
  };
  return (
    <>
      <Button
        variant="ghost"
        icon="sparkle"
        class={classes(chosen?.paid === 'api' && 'paid')}
        disabled={!canCall('settings.update')}
        {...button}
      >
        <span class="ellipsis">{chosen ? `Voice: ${chosen.label}` : 'No voice can run now'}</span>
        <Icon name="caret-down" size={12} />
      </Button>
      <Menu
        {...popover}
        label={title}
        placement="top-start"
        width={320}
        sections={[{ title, items }, { items: [byItself] }]}
      />
    </>
  );
}
