import type { RefObject } from 'preact';
import { type ChosenLevel, lineLevels } from '../../../../../common/chats/line-levels.ts';
import { IconButton } from '../../../controls/button.tsx';
import { RemovableChip } from '../../../controls/chip.tsx';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { lazyView } from '../../../controls/lazy.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { speechInto } from '../../../voice/voice-state.ts';
import { targetAgent } from './addressees.ts';
import { ModelChip } from './model/model-chip.tsx';
import type { Submit } from './use-submit.ts';

const LazyPlusMenu = lazyView(async () => (await import('./plus-menu.tsx')).PlusMenu);
const dictationButton = () => import('../../../voice/dictation/dictation-button.tsx');
const LazyDictation = lazyView(
  async () => (await dictationButton()).ComposerDictation,
  () => <IconButton icon="microphone" iconSize={18} label="Dictate" disabled />,
);
const LazyCancelSpeech = lazyView(async () => (await dictationButton()).CancelSpeech);
const LazyVoiceWave = lazyView(async () => (await import('../../../voice/dictation/voice-wave.tsx')).VoiceWave);

interface ComposerActionsProps {
  chat: Chat;
  submit: Submit;
  field: RefObject<HTMLTextAreaElement | null>;
  onSecret(): void;
}

/** The row under the text. Pressing its buttons leaves the caret, and a phone's keyboard, where they are. */
export function ComposerActions({ chat, submit, field, onSecret }: ComposerActionsProps) {
  const draft = draftOf(chat.id);
  const agentId = targetAgent(draft, chat);
  const plus = usePopover();
  const options = useContextMenu(async () => [(await import('./send-options.ts')).sendOptions(chat, submit)]);
  const returnFocusTo = compactLayout.value ? undefined : field.current;
  const keepFocus = (event: Event) => event.preventDefault();
  const speech = speechInto(chat.id);

  function send(): void {
    field.current?.focus();
    submit.submit();
  }

  return (
    <div class="composer-actions">
      {speech ? (
        <LazyCancelSpeech draftKey={chat.id} />
      ) : (
        <IconButton icon="plus" iconSize={18} label="Add" onMouseDown={keepFocus} {...plus.button} />
      )}
      {plus.popover.open && (
        <LazyPlusMenu chat={chat} submit={submit} onSecret={onSecret} returnFocusTo={returnFocusTo} {...plus.popover} />
      )}
      {draft.level !== 'normal' && <LevelChip chatId={chat.id} level={draft.level} />}
      <span class="grow">{speech && speech !== 'transcribing' && <LazyVoiceWave live={speech === 'speaking'} />}</span>
      {agentId && <ModelChip chat={chat} agentId={agentId} returnFocusTo={returnFocusTo} />}
      <LazyDictation chatId={chat.id} field={field} />
      <span {...options}>
        <IconButton
          class="send"
          icon={submit.scheduling ? 'clock' : 'arrow-up'}
          iconSize={18}
          label={submit.scheduling ? 'Schedule' : 'Send'}
          aria-disabled={!submit.possible}
          onMouseDown={keepFocus}
          onClick={send}
        />
      </span>
    </div>
  );
}

function LevelChip({ chatId, level }: { chatId: string; level: ChosenLevel }) {
  const { label, chosen } = lineLevels[level];
  return (
    <RemovableChip
      icon={chosen.icon}
      tone={chosen.tone}
      removeLabel="Back to a normal message"
      onRemove={() => updateDraft(chatId, { level: 'normal' })}
    >
      {label}
    </RemovableChip>
  );
}
