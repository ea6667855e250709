import type { RefObject } from 'preact';
import { IconButton } from '../../controls/button.tsx';
import { toastError } from '../../controls/notices/toasts.ts';
import { Spinner } from '../../controls/spinner.tsx';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { sttDownloadProblem } from '../../data/speech-models.ts';
import { limitedApp } from '../../foundation/platform.ts';
import { MicrophoneControls } from '../sound/microphone-controls.tsx';
import { voiceProblem } from '../takes/voice-problem.ts';
import { dictatingChat, speechInto, startingDictation } from '../voice-state.ts';
import { type SpokenField, toggleSpeech } from './spoken-field.ts';
import { cancelTranscription } from './transcriptions.ts';

// What a field shows of dictation: a chat's by `ComposerDictation`, others by `FieldDictation`. What all of them show stands in
// `DictationButton`. All that records is loaded when somebody speaks.
const dictation = () => import('./dictation.ts');

interface DictationButtonProps {
  /** The draft that is spoken into. */
  draftKey: string;
  size?: 'small';
  /** For a place that cannot take a recording in place of words. */
  hideWithoutText?: boolean;
  disabled?: boolean;
  onToggle(): unknown;
}

/** Pressing it leaves the caret, and a phone's keyboard, where they are. */
function DictationButton({ draftKey, size, hideWithoutText, disabled, onToggle }: DictationButtonProps) {
  const state = speechInto(draftKey);
  const speaking = state === 'speaking';
  if (limitedApp) return null;
  if (state && !speaking) {
    const label = state === 'starting' ? 'Starting dictation' : 'Transcribing dictation';
    // A disabled button would lose the focus of who works with the keyboard, and wants to press it again.
    return (
      <IconButton icon="microphone" size={size} label={label} aria-busy aria-disabled onMouseDown={keepFocus}>
        {state === 'starting' && <MicrophoneControls use="dictation" />}
        <Spinner size={size === 'small' ? 14 : 16} />
      </IconButton>
    );
  }
  const problem = speaking ? undefined : voiceProblem();
  const waits = problem !== undefined && problem === sttDownloadProblem();
  // Nothing that is done here would bring the microphone back.
  if (problem && (hideWithoutText || !isSecureContext) && !waits) return null;
  const label = speaking ? 'Stop dictation' : 'Dictate';
  return (
    <IconButton
      class={speaking ? 'stop' : undefined}
      icon={speaking ? 'stop' : 'microphone'}
      size={size}
      iconSize={size ? undefined : 18}
      label={label}
      title={problem ?? label}
      pressed={speaking || undefined}
      disabled={disabled || waits}
      onMouseDown={keepFocus}
      onClick={onToggle}
    >
      {speaking && <MicrophoneControls use="dictation" />}
    </IconButton>
  );
}

interface ComposerDictationProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
}

export function ComposerDictation({ chatId, field }: ComposerDictationProps) {
  return (
    <DictationButton
      draftKey={chatId}
      onToggle={() => toggleDictation(chatId, field.current ? selectionOf(field.current) : undefined)}
    />
  );
}

interface FieldDictationProps extends Pick<DictationButtonProps, 'size' | 'disabled'> {
  field: SpokenField;
}

export function FieldDictation({ field, ...look }: FieldDictationProps) {
  return <DictationButton draftKey={field.key} hideWithoutText onToggle={() => toggleSpeech(field)} {...look} />;
}

/** Stands in the place of the plus button while words are on their way into the draft. */
export function CancelSpeech({ draftKey }: { draftKey: string }) {
  const cancel = dictationCancelAction(draftKey);
  return cancel ? (
    <IconButton icon="x" iconSize={18} label={cancel.label} onMouseDown={keepFocus} onClick={cancel.run} />
  ) : null;
}

export function dictationCancelAction(key: string): { label: string; run(): unknown } | undefined {
  const state = speechInto(key);
  if (state === 'transcribing') return { label: 'Cancel transcription', run: () => cancelTranscription(key) };
  return state && { label: 'Cancel dictation', run: async () => (await dictation()).cancelDictation() };
}

export function selectionOf(field: HTMLTextAreaElement): TextSelection {
  const { selectionStart, selectionEnd } = field;
  return { start: selectionStart, end: selectionEnd, focused: document.activeElement === field };
}

/** Ends the dictation into this chat, or begins one at the selection. One that ran elsewhere ends there first. */
async function toggleDictation(key: string, selection?: TextSelection): Promise<void> {
  if (dictatingChat.peek() === key) {
    (await dictation()).stopDictation();
    return;
  }
  if (startingDictation.peek()) return;
  startingDictation.value = key;
  try {
    const { startDictation, stopDictation } = await dictation();
    void stopDictation();
    await startDictation(key, selection);
  } catch (error) {
    toastError(error, 'Microphone unavailable');
  } finally {
    if (startingDictation.peek() === key) startingDictation.value = undefined;
  }
}

function keepFocus(event: Event): void {
  event.preventDefault();
}
