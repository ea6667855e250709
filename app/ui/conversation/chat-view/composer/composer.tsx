import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { type ChosenLevel, lineLevels } from '../../../../../common/chats/line-levels.ts';
import { IconButton } from '../../../controls/button.tsx';
import { RemovableChip } from '../../../controls/chip.tsx';
import { classes } from '../../../controls/classes.ts';
import { pastedWords } from '../../../controls/hooks/pasted-words.ts';
import { useFileDrop } from '../../../controls/hooks/use-file-drop.ts';
import { focusOpened } from '../../../controls/layers/show-modal.ts';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { lazyView } from '../../../controls/lazy.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { archivedPartnerText } from '../../../data/chats/archived-partner.ts';
import { chatPartner } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { typeText } from '../../../data/dictation/type-text.ts';
import type { Draft } from '../../../data/drafts/draft.ts';
import { draftOf, flushDraft, setReplyTo, updateDraft } from '../../../data/drafts/drafts.ts';
import { authorName } from '../../../data/organisation.ts';
import { preferences } from '../../../data/settings.ts';
import { coarsePointer, compactLayout } from '../../../foundation/layout.ts';
import { composerPrefill } from '../../../foundation/page-signals.ts';
import { speechInto } from '../../../voice/voice-state.ts';
import { LazyComposerAttachments, LazySecretChips } from '../../attachments/lazy-attachments.ts';
import { ReplyQuote } from '../../reply-quote.tsx';
import { targetAgent } from './addressees.ts';
import { attachFiles, uploadsInto } from './attach-files.ts';
import { draftProblem } from './draft-problem.ts';
import { isSendKey } from './is-send-key.ts';
import { ModelChip } from './model/model-chip.tsx';
import { recordRequests, useUnsentRecording } from './recording/record-request.ts';
import { leaveScheduleMode, scheduleModeOf } from './schedule/schedule-mode.ts';
import { useSuggestions } from './suggestions/use-suggestions.ts';
import { type Submit, useSubmit } from './use-submit.ts';
import './composer.css';

const LazySchedule = lazyView(async () => (await import('./schedule/composer-schedule.tsx')).ComposerSchedule);
const LazySecretBand = lazyView(async () => (await import('../../../secrets/chat-secret-band.tsx')).ChatSecretBand);
const LazyUnsureWords = lazyView(async () => (await import('./marks/unsure-words.tsx')).UnsureWords);
const LazyRecordBar = lazyView(async () => (await import('./recording/record-bar.tsx')).RecordBar);
const LazySuggestionList = lazyView(async () => (await import('./suggestions/suggestion-list.tsx')).SuggestionList);
const LazyPlusMenu = lazyView(async () => (await import('./plus-menu.tsx')).PlusMenu);
const dictationButton = () => import('../../../voice/dictation/dictation-button.tsx');
const LazyDictation = lazyView(
  async () => (await dictationButton()).ComposerDictation,
  () => <IconButton icon="microphone" iconSize={18} label="Dictate" disabled />,
);
const LazyCancelSpeech = lazyView(async () => (await dictationButton()).CancelSpeech);
const LazyVoiceWave = lazyView(async () => (await import('../../../voice/dictation/voice-wave.tsx')).VoiceWave);

/** So much text fills the field to its greatest height on any screen. */
const sizedChars = 6000;

export function Composer({ chat }: { chat: Chat }) {
  const box = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const draft = draftOf(chat.id);
  const mode = scheduleModeOf(chat.id);
  const label = composerPlaceholder(chat, mode !== undefined);
  const problem = draftProblem(draft);
  const submit = useSubmit(chat, () => box.current?.querySelector<HTMLElement>('.model-chip')?.click());
  const suggestions = useSuggestions(chat, draft.text, write);
  const suggesting = suggestions.rows.length > 0;
  const { onPaste } = useFileDrop((files) => attachFiles(chat.id, files)).handlers;
  const [secretMode, setSecretMode] = useState(false);
  const recording = recordRequests.get(chat.id);
  const focus = () => field.current?.focus();

  usePrefill(chat.id, write);
  useUnsentRecording(chat.id);
  useLayoutEffect(() => {
    if (field.current && !coarsePointer.value && !chat.task) focusOpened(field.current);
  }, [chat.task]);
  useEffect(() => void (mode && focus()), [mode !== undefined, mode?.edit?.schedule.id]);
  useEffect(() => () => flushDraft(chat.id), [chat.id]);

  function write(text: string, caret: number): void {
    if (text !== draftOf(chat.id).text) updateDraft(chat.id, { text });
    if (field.current) typeText(field.current, text, { start: caret, end: caret });
  }

  function leaveSecretMode(): void {
    setSecretMode(false);
    focus();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (suggestions.takesKey(event) || takesKey(event)) event.preventDefault();
  }

  function takesKey(event: KeyboardEvent): boolean {
    if (event.key === 'Escape' && mode) leaveScheduleMode(chat.id);
    else if (event.key === 'Escape' && draft.replyTo) setReplyTo(chat.id, undefined);
    else if (isSendKey(event, preferences.value.enterSends && !compactLayout.value)) submit.submit();
    else return false;
    return true;
  }

  return (
    <div ref={box} class={classes('composer', draft.level, problem && 'refused')} onPaste={onPaste}>
      {suggesting && <LazySuggestionList {...suggestions} />}
      {mode && <LazySchedule chatId={chat.id} mode={mode} onSchedulable={submit.setSchedulable} onLeft={focus} />}
      {secretMode && <LazySecretBand key={chat.id} chatId={chat.id} onLeave={leaveSecretMode} />}
      {recording && <LazyRecordBar key={recording.at} chatId={chat.id} request={recording} onClosed={focus} />}
      <ComposerExtras chatId={chat.id} field={field} onRemoved={focus} />
      <div class="composer-field" data-text={draft.text.slice(0, sizedChars)}>
        {draft.marks?.uncertain && <LazyUnsureWords chatId={chat.id} field={field} />}
        <textarea
          ref={field}
          data-draft={chat.id}
          rows={1}
          value={draft.text}
          placeholder={label}
          aria-label={label}
          aria-invalid={problem ? true : undefined}
          aria-autocomplete="list"
          aria-controls={suggesting ? suggestions.id : undefined}
          aria-activedescendant={suggesting ? `${suggestions.id}-${suggestions.active}` : undefined}
          onInput={(event) => {
            updateDraft(chat.id, { text: event.currentTarget.value });
            suggestions.followCaret(event);
          }}
          {...pastedWords((words) => updateDraft(chat.id, { pasted: [...(draft.pasted ?? []), words] }))}
          onKeyDown={onKeyDown}
          onKeyUp={suggestions.followCaret}
          onClick={suggestions.followCaret}
          onBlur={suggestions.followCaret}
        />
      </div>
      {problem && <small role="alert">{problem}</small>}
      <ComposerActions chat={chat} submit={submit} field={field} onSecret={() => setSecretMode(true)} />
      <SharedFilesInput chatId={chat.id} />
    </div>
  );
}

interface ComposerExtrasProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
  onRemoved(): void;
}

/** What goes with the text: the line it replies to, secrets and files. */
function ComposerExtras({ chatId, field, onRemoved }: ComposerExtrasProps) {
  const { replyTo, secrets, attachments } = draftOf(chatId);
  const uploading = uploadsInto(chatId).list.value;

  function remove(changes: Partial<Draft>): void {
    updateDraft(chatId, changes);
    onRemoved();
  }

  return (
    <>
      {replyTo && (
        <ReplyQuote conversationId={chatId} messageId={replyTo} onCancel={() => remove({ replyTo: undefined })} />
      )}
      {secrets.length > 0 && (
        <LazySecretChips
          ids={secrets}
          onRemove={(removed) => remove({ secrets: secrets.filter((id) => id !== removed) })}
        />
      )}
      {attachments.length + uploading.length > 0 && (
        <LazyComposerAttachments
          attachments={attachments}
          uploading={uploading}
          onRemove={(removed) => remove({ attachments: attachments.filter((file) => file !== removed) })}
          onTranscribe={async (recording) => {
            const { retryRecording } = await import('../../../voice/dictation/transcribe-attachment.ts');
            await retryRecording(chatId, recording, field.current);
          }}
        />
      )}
    </>
  );
}

interface ComposerActionsProps {
  chat: Chat;
  submit: Submit;
  field: RefObject<HTMLTextAreaElement | null>;
  onSecret(): void;
}

/** The row under the text. Pressing its buttons leaves the caret, and a phone's keyboard, where they are. */
function ComposerActions({ chat, submit, field, onSecret }: ComposerActionsProps) {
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

/** A phone's host hands over what another app has shared as the answer to this chooser. */
function SharedFilesInput({ chatId }: { chatId: string }) {
  function attach({ currentTarget: input }: { currentTarget: HTMLInputElement }): void {
    void attachFiles(chatId, [...(input.files ?? [])]);
    input.value = '';
  }
  return <input type="file" multiple hidden onChange={attach} />;
}

function composerPlaceholder(chat: Chat, scheduling: boolean): string {
  if (chat.task) return 'Write in this task…';
  const archived = archivedPartnerText(chat);
  if (archived) return archived;
  const partner = chatPartner(chat);
  return `${scheduling ? 'Scheduled message for' : 'Message'} ${partner ? authorName(partner.memberId) : chatTitle(chat)}`;
}

/** Takes the text that another part of the page has for this chat's composer. */
function usePrefill(chatId: string, write: (text: string, caret: number) => void): void {
  const prefill = composerPrefill.value;
  useEffect(() => {
    if (prefill?.conversationId !== chatId) return;
    composerPrefill.value = null;
    const text = merged(draftOf(chatId).text, prefill.text);
    write(text, text.length);
  }, [prefill]);
}

/** Nothing that was typed is lost: a command goes before it, any other text behind it. */
function merged(typed: string, added: string): string {
  if (!typed.trim()) return added;
  if (typed.startsWith(added)) return typed;
  return /^\/[a-z]+ $/.test(added) ? added + typed : `${typed}\n\n${added}`;
}
