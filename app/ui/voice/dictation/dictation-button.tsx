import { IconButton } from '../../controls/button.tsx';
import { limitedApp } from '../../foundation/platform.ts';
import { voiceProblem } from '../takes/voice-problem.ts';
import { dictatingChat, startingDictation } from '../voice-state.ts';
import { isTranscribing } from './dictation-control.ts';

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
export function DictationButton({ draftKey, size, hideWithoutText, disabled, onToggle }: DictationButtonProps) {
  if (limitedApp) return null;
  const state = isTranscribing(draftKey) ? 'Transcribing' : startingDictation.value === draftKey && 'Starting';
  if (state) return <IconButton icon="microphone" size={size} label={`${state} dictation`} busy />;
  const speaking = dictatingChat.value === draftKey;
  const problem = speaking ? undefined : voiceProblem();
  const waits = problem?.startsWith('Speech model');
  if (problem && hideWithoutText && !waits) return null;
  const label = speaking ? 'Stop dictation' : 'Dictate';
  return (
    <IconButton
      class={speaking ? 'stop' : undefined}
      icon={speaking ? 'stop' : 'microphone'}
      size={size}
      label={label}
      title={problem ?? label}
      pressed={speaking || undefined}
      disabled={disabled || waits}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onToggle}
    />
  );
}
