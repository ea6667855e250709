import { durationText, secondMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import type { IconName } from '../../../controls/icon-names.ts';
import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { pickFiles } from '../../../controls/pick-files.ts';
import { CameraPreview } from '../../../voice/devices/camera-preview.tsx';
import { canRecord } from '../../../voice/devices/can-record.ts';
import { DeviceSelect } from '../../../voice/devices/device-select.tsx';
import type { RecordingKind } from '../../../voice/devices/recording-kind.ts';
import { useLiveWords } from '../../../voice/prompter/live-words.ts';
import { LiveWordsLine } from '../../../voice/prompter/live-words-line.tsx';
import { Pace } from '../../../voice/prompter/pace.tsx';
import { Prompter } from '../../../voice/prompter/prompter.tsx';
import { RecordDot } from '../../../voice/recordings/record-dot.tsx';
import type { Take } from '../../../voice/recordings/recording.ts';
import { UnsentButtons } from '../../../voice/recordings/unsent-buttons.tsx';
import { useRecorder } from '../../../voice/recordings/use-recorder.ts';
import { useSendTake } from '../../../voice/recordings/use-send-take.ts';
import { MicrophoneControls } from '../../../voice/sound/microphone-controls.tsx';
import { ProgressBar } from '../progress-bar.tsx';
import type { WidgetProps } from './widget.ts';
import './record-widget.css';

export interface RecordWidgetProps extends WidgetProps<'record'> {
  maxBytes?: number;
}

const startSteps: Record<RecordingKind, { label: string; icon: IconName }> = {
  audio: { label: 'Start microphone', icon: 'microphone' },
  video: { label: 'Start camera', icon: 'camera' },
  screen: { label: 'Choose screen', icon: 'monitor' },
};

/** Records what an agent asks for, here or with the system's own recorder, and answers with the stored file. */
export function RecordWidget({ block, draftKey, submit, busy, maxBytes }: RecordWidgetProps) {
  const { mode: kind, camera = 'any', maxSeconds, instructions, script, bullets = [] } = block;
  const recorder = useRecorder(kind, { camera, maxSeconds, maxBytes, draftKey });
  const { state, error, stream, elapsed, started, take, facing, devices, resumable } = recorder.view.value;
  const { uploaded, send } = useSendTake(recorder, { submit, maxBytes });
  const isLive = canRecord(kind);
  const start = startSteps[kind];
  const isSending = busy || uploaded !== undefined;
  const isResting = state === 'idle' || state === 'error';
  const isOffered = state === 'idle' && resumable !== undefined;
  const isRunning = state === 'recording' && started;
  const words = useLiveWords(stream, isRunning);

  async function chooseFile(): Promise<void> {
    const capture = camera === 'back' ? 'environment' : 'user';
    const [file] = await pickFiles(kind === 'audio' ? { accept: 'audio/*' } : { accept: 'video/*', capture });
    if (file) await recorder.takeFile(file);
  }

  return (
    <div class="record-widget">
      {state === 'idle' && instructions && <MarkdownView text={instructions} />}
      {isOffered && <p role="status">{`Unsent recording · ${durationText(resumable.seconds * secondMs)}`}</p>}
      {(script || bullets.length > 0) && !take && !isOffered && (
        <Prompter script={script} bullets={bullets} running={isRunning} words={words} />
      )}
      {kind !== 'audio' && stream && (
        <CameraPreview
          stream={stream}
          mirrored={kind === 'video' && (facing ? facing === 'user' : camera !== 'back')}
        />
      )}
      {take && <Player take={take} isAudio={kind === 'audio' || take.mime.startsWith('audio/')} />}
      {(state === 'recording' || take) && (
        <p role="status">
          {state === 'recording' && <RecordDot started={started} />}
          {take || started ? durationText((take?.seconds ?? elapsed) * secondMs) : 'Starting…'}
          {started && maxSeconds !== undefined && ` / ${durationText(maxSeconds * secondMs)}`}
          {state === 'recording' && <Pace wpm={words.wpm} />}
        </p>
      )}
      {state === 'recording' && (
        <p>
          <LiveWordsLine words={words} started={started} />
        </p>
      )}
      {error && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {uploaded !== undefined && <ProgressBar label="Uploading the recording" share={uploaded} />}
      <div class="line wrap">
        {(stream || state === 'preparing') && <MicrophoneControls use="recording" />}
        {isOffered && <UnsentButtons recorder={recorder} />}
        {((isResting && !isOffered) || state === 'preparing') && isLive && (
          <Button large variant="primary" icon={start.icon} busy={state === 'preparing'} onClick={recorder.prepare}>
            {start.label}
          </Button>
        )}
        {isResting && !isOffered && kind !== 'screen' && (
          <Button large variant={isLive ? 'secondary' : 'primary'} onClick={chooseFile}>
            {isLive ? 'Choose file' : kind === 'audio' ? 'Record audio' : 'Record video'}
          </Button>
        )}
        {state === 'ready' && (
          <>
            <Button large variant="primary" onClick={recorder.start}>
              Record
            </Button>
            <Button large variant="ghost" onClick={recorder.reset}>
              Cancel
            </Button>
            <DeviceSelect kind={kind} choice={devices} onChoose={recorder.chooseDevice} />
          </>
        )}
        {state === 'recording' && (
          <Button large variant="primary" icon="stop" onClick={recorder.stop}>
            Stop
          </Button>
        )}
        {take && (
          <>
            <Button
              large
              variant="primary"
              busy={isSending}
              onClick={() => send(take, 'recording', { seconds: Math.round(take.seconds) })}
            >
              Send
            </Button>
            <Button large disabled={isSending} onClick={isLive ? recorder.retake : chooseFile}>
              Retake
            </Button>
          </>
        )}
      </div>
    </div>
  );
}

function Player({ take, isAudio }: { take: Take; isAudio: boolean }) {
  const props = { controls: true, preload: 'metadata', src: take.url, 'aria-label': 'Your recording' } as const;
  return isAudio ? <audio {...props} /> : <video {...props} playsInline />;
}
