import { durationText, secondMs } from '../../../../../../common/time/durations.ts';
import { classes } from '../../../../controls/classes.ts';
import { DeviceSelect } from '../../../../voice/devices/device-select.tsx';
import { useLiveWords } from '../../../../voice/prompter/live-words.ts';
import { LiveWordsLine } from '../../../../voice/prompter/live-words-line.tsx';
import { Pace } from '../../../../voice/prompter/pace.tsx';
import { attachProgress } from '../../../../voice/recordings/attach-recording.ts';
import { RecordDot } from '../../../../voice/recordings/record-dot.tsx';
import type { Recording } from '../../../../voice/recordings/recording.ts';

interface StatusProps {
  chatId: string;
  recorder: Recording;
  isFile: boolean;
  isAttaching: boolean;
  /** Why the take was not attached. */
  problem?: string;
}

/** What the recording bar is at. */
export function RecordBarStatus({ chatId, recorder, isFile, isAttaching, problem }: StatusProps) {
  const { state, stream, take, error, started, elapsed, devices } = recorder.view.value;
  const words = useLiveWords(stream, state === 'recording' && started, chatId);
  if (state === 'recording' && !take) {
    return (
      <span class="grow line recording" role="status">
        <span>
          <RecordDot started={started} />
          {started ? durationText(elapsed * secondMs) : 'Starting…'}
          <Pace wpm={words.wpm} />
        </span>
        <LiveWordsLine words={words} started={started} />
      </span>
    );
  }
  if (state === 'ready' && recorder.kind === 'video') {
    return (
      <span class="grow line">
        <DeviceSelect kind="video" choice={devices} onChoose={recorder.chooseDevice} />
      </span>
    );
  }
  const failure = isAttaching ? undefined : (problem ?? error);
  return (
    <span class={classes('grow', failure && 'problem')} role="status">
      {failure ?? restingText()}
    </span>
  );

  function restingText(): string {
    if (isAttaching) return `Attaching… ${Math.round((attachProgress.get(chatId) ?? 0) * 100)} %`;
    if (take)
      return ['Unsent recording', take.seconds > 0 && durationText(take.seconds * secondMs)]
        .filter(Boolean)
        .join(' · ');
    if (isFile) return 'Attaching…';
    return recorder.kind === 'audio' ? 'Starting microphone…' : 'Starting camera…';
  }
}
