import { IconButton } from '../../controls/button.tsx';
import { canTalk } from './can-talk.ts';
import { finishTalk, startTalk, talkState } from './feedback-talk.ts';

const busyLabels = { starting: 'Starting dictation', transcribing: 'Transcribing dictation' };

export function TalkButton({ disabled }: { disabled: boolean }) {
  const state = talkState.value;
  if (!canTalk()) return null;
  if (state === 'starting' || state === 'transcribing')
    return <IconButton icon="microphone" label={busyLabels[state]} busy />;
  const live = state === 'live';
  return (
    <IconButton
      icon={live ? 'stop' : 'microphone'}
      label={live ? 'Stop dictation' : 'Dictate'}
      pressed={live}
      disabled={disabled}
      onClick={live ? finishTalk : startTalk}
    />
  );
}
