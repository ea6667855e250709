import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../../common/errors.ts';
import { durationText, secondMs } from '../../../../../../common/time/durations.ts';
import { Button, IconButton } from '../../../../controls/button.tsx';
import { classes } from '../../../../controls/classes.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { IconName } from '../../../../controls/icon-names.ts';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { runOrNotify, toastError } from '../../../../controls/notices/toasts.ts';
import { CameraPreview } from '../../../../voice/devices/camera-preview.tsx';
import { DeviceSelect } from '../../../../voice/devices/device-select.tsx';
import { useLiveWords } from '../../../../voice/prompter/live-words.ts';
import { LiveWordsLine } from '../../../../voice/prompter/live-words-line.tsx';
import { Pace } from '../../../../voice/prompter/pace.tsx';
import { attachProgress, attachRecording } from '../../../../voice/recordings/attach-recording.ts';
import { RecordDot } from '../../../../voice/recordings/record-dot.tsx';
import type { Recording, Take } from '../../../../voice/recordings/recording.ts';
import { photoName } from '../../../../voice/recordings/recording-names.ts';
import { useRecorder } from '../../../../voice/recordings/use-recorder.ts';
import { videoFrameJpeg } from '../../../../voice/recordings/video-frame.ts';
import { MicrophoneControls } from '../../../../voice/sound/microphone-controls.tsx';
import { composerKey } from '../../../../voice/voice-state.ts';
import { attachFiles } from '../attach-files.ts';
import { type RecordRequest, recordRequests } from './record-request.ts';
import { recordElsewhere, recordsLive } from './start-recording.ts';
import './record-bar.css';

interface RecordBarProps {
  chatId: string;
  request: RecordRequest;
  /** The keyboard carries on in the text. */
  onClosed(): void;
}

interface Step {
  label: string;
  icon?: IconName;
  busy?: boolean;
  run?(): unknown;
}

/** Records above the text, and attaches what was recorded. */
export function RecordBar({ chatId, request, onClosed }: RecordBarProps) {
  const { kind, file } = request;
  const video = useRef<HTMLVideoElement>(null);
  const isOpen = useRef(true);
  /** The next take is attached as soon as it is there. */
  const wanted = useRef(!request.kept);
  const [isAttaching, setAttaching] = useState(false);
  const [problem, setProblem] = useState<string>();
  const recorder = useRecorder(kind, { draftKey: composerKey(chatId) }, (recording) => begin(recording, request));
  const { state, take, stream, facing } = recorder.view.value;
  const isLive = recordsLive(kind);

  useEffect(() => {
    if (state === 'ready' && kind === 'audio') recorder.start();
  }, [state]);
  useEffect(() => {
    if (take && wanted.current) void attach(take);
  }, [take]);
  useEffect(
    () => () => {
      isOpen.current = false;
      // Another bar may have taken its place.
      if (recordRequests.peek(chatId) === request) recordRequests.delete(chatId);
    },
    [],
  );

  async function attach(done: Take): Promise<void> {
    wanted.current = false;
    setProblem(undefined);
    setAttaching(true);
    try {
      await attachRecording(chatId, done);
      close();
    } catch (error) {
      if (isOpen.current) setProblem(`Not attached: ${errorText(error) || 'The upload failed.'}`);
      else toastError(error, 'Recording not attached');
    }
    setAttaching(false);
  }

  function close(): void {
    recorder.reset();
    if (!isOpen.current) return;
    recordRequests.delete(chatId);
    onClosed();
  }

  async function leave(): Promise<void> {
    if (isAttaching) return;
    const question = { title: 'Discard recording?', body: 'It is not attached yet.', confirmLabel: 'Discard' };
    if ((take || state === 'recording') && !(await confirmDialog({ ...question, danger: true }))) return;
    recorder.discard();
    close();
  }

  function again(): void {
    wanted.current = true;
    setProblem(undefined);
    if (isLive) void recorder.retake();
    else void recordElsewhere(chatId, kind).then((other) => other && recorder.takeFile(other));
  }

  async function takePhoto(): Promise<void> {
    const shown = video.current;
    const picture = shown && (await runOrNotify(() => videoFrameJpeg(shown, photoName())));
    if (!picture) return;
    close();
    await attachFiles(chatId, [picture]);
  }

  function mainStep(): Step {
    if (take) return { label: 'Attach', busy: isAttaching, run: () => attach(take) };
    if (state === 'recording') return { label: 'Stop', icon: 'stop', run: recorder.stop };
    if (state === 'error') return { label: 'Try again', run: again };
    if (state === 'ready' && kind === 'video') return { label: 'Record', run: recorder.start };
    return { label: file ? 'Attach' : kind === 'audio' ? 'Stop' : 'Record', busy: true };
  }

  const { label, icon, busy, run } = mainStep();
  const hasSomething = take !== undefined || state === 'recording';
  return (
    // biome-ignore lint/a11y/useSemanticElements: A fieldset would bring looks and a legend of its own.
    <div
      class="record-bar"
      role="group"
      aria-label={kind === 'audio' ? 'Record audio' : 'Record video'}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        void leave();
      }}
    >
      <MicrophoneControls use="recording" />
      {kind === 'video' &&
        !take &&
        (stream ? (
          <CameraPreview video={video} stream={stream} mirrored={facing === undefined || facing === 'user'} />
        ) : (
          <span class="no-camera">
            <Icon name="camera" size={24} />
          </span>
        ))}
      <div class="line">
        <RecordBarStatus
          chatId={chatId}
          recorder={recorder}
          isAttaching={isAttaching}
          problem={problem}
          isFile={file !== undefined}
        />
        {take && !isAttaching && (
          <Button variant="ghost" onClick={again}>
            Retake
          </Button>
        )}
        {state === 'ready' && kind === 'video' && (
          <Button variant="ghost" icon="camera" onClick={takePhoto}>
            Photo
          </Button>
        )}
        <Button variant="primary" icon={icon} busy={busy} onClick={run}>
          {label}
        </Button>
        <IconButton
          icon="x"
          iconSize={12}
          size="small"
          label={hasSomething ? 'Discard recording' : 'Close'}
          disabled={isAttaching}
          onClick={leave}
        />
      </div>
    </div>
  );
}

async function begin(recording: Recording, { file, kept }: RecordRequest): Promise<void> {
  if (file) return recording.takeFile(file);
  if (!kept) return recording.prepare();
  recording.offer(kept);
  await recording.resume();
}

interface StatusProps {
  chatId: string;
  recorder: Recording;
  isFile: boolean;
  isAttaching: boolean;
  /** Why the take was not attached. */
  problem?: string;
}

/** What the recording bar is at. */
function RecordBarStatus({ chatId, recorder, isFile, isAttaching, problem }: StatusProps) {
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
