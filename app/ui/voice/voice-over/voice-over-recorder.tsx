import { useRef, useState } from 'preact/hooks';
import { isFileId } from '../../../../common/ids.ts';
import { durationText, secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import type { RecordWidgetProps } from '../../conversation/blocks/asks/record-widget.tsx';
import { MediaUnplayable } from '../../conversation/blocks/media/media-notes.tsx';
import { useMediaSource } from '../../conversation/blocks/media/use-media-source.tsx';
import { ProgressBar } from '../../conversation/blocks/progress-bar.tsx';
import { ticketMediaProps } from '../../data/files/stored-file-url.ts';
import { DeviceSelect } from '../devices/device-select.tsx';
import { useLiveWords } from '../prompter/live-words.ts';
import { Prompter } from '../prompter/prompter.tsx';
import type { Take } from '../recordings/recording.ts';
import { UnsentButtons } from '../recordings/unsent-buttons.tsx';
import { useRecorder } from '../recordings/use-recorder.ts';
import { useSendTake } from '../recordings/use-send-take.ts';
import { MicrophoneControls } from '../sound/microphone-controls.tsx';
import { rewind, VoiceOverCapture } from './voice-over-capture.ts';
import { VoiceOverStage } from './voice-over-stage.tsx';
import './voice-over.css';

/** Plays a silent video, and records what the person says to it. */
export function VoiceOverRecorder({ block, draftKey, submit, busy, maxBytes }: RecordWidgetProps) {
  const { video: src = '', fileId, cues = [], script, bullets = [], instructions, maxSeconds } = block;
  const video = useRef<HTMLVideoElement>(null);
  const voice = useRef<HTMLAudioElement>(null);
  const capture = useRef<VoiceOverCapture>(undefined);
  const [broken, setBroken] = useState<string>();
  const recorder = useRecorder('audio', { maxBytes, draftKey, makeRecorder });
  const { uploaded, send } = useSendTake(recorder, { submit, maxBytes });
  const { state, error, stream, started, take, devices, resumable } = recorder.view.value;
  const media = useMediaSource({ src, fileId }, 'video');
  const resting = state === 'idle' || state === 'error';
  // A better copy that turns up in the middle must not take the place of the one that is spoken to.
  const shown = useRef<string>(undefined);
  if (resting || !shown.current) shown.current = media.url;
  const url = shown.current;
  const playable = url !== undefined && url !== broken;
  const isOffered = state === 'idle' && resumable !== undefined;
  const recording = state === 'recording' && started;
  const hasScript = !!script || bullets.length > 0;
  const words = useLiveWords(stream, recording && (cues.length > 0 || hasScript));
  const isSending = busy || uploaded !== undefined;

  function makeRecorder(microphone: MediaStream): VoiceOverCapture {
    if (!video.current) throw new Error('The video could not be opened.');
    capture.current = new VoiceOverCapture(microphone, video.current, maxSeconds);
    return capture.current;
  }

  async function playTogether(): Promise<void> {
    if (!video.current || !voice.current) return;
    rewind(video.current);
    voice.current.currentTime = 0;
    await Promise.allSettled([video.current.play(), voice.current.play()]);
  }

  function answer(made: Take): Promise<void> {
    const videoId = [fileId, src].find(isFileId);
    const seconds = Math.round(made.seconds * 10) / 10;
    return send(made, 'voice-over', { seconds, ...(videoId && { video: videoId }) });
  }

  return (
    <div class="voice-over">
      {resting && instructions && <MarkdownView text={instructions} />}
      {playable && (
        <video
          ref={video}
          src={url}
          {...ticketMediaProps(url)}
          muted
          playsInline
          preload="auto"
          aria-label="Video to speak to"
          controls={resting || state === 'ready'}
          onError={() => setBroken(url)}
        />
      )}
      {!playable && (url ? <MediaUnplayable kind="video" fileId={media.id} size={media.size} /> : media.note)}
      {resting && cues.length > 0 && (
        <section class="stack" aria-label="Lines to speak">
          <small>Lines to speak</small>
          {cues.map(({ text, start }, place) => (
            <p key={place} class="cue-row">
              <span class="muted">{durationText(start * secondMs)}</span>
              <span>{text}</span>
            </p>
          ))}
        </section>
      )}
      {(state === 'recording' || (state === 'ready' && cues.length > 0)) && (
        <VoiceOverStage
          cues={cues}
          video={video.current}
          recording={recording}
          count={started ? undefined : capture.current?.count.value}
          waiting={recording && capture.current?.waiting.value}
          wpm={words.wpm}
        />
      )}
      {hasScript && !take && !isOffered && (
        <Prompter script={script} bullets={bullets} running={recording} words={words} />
      )}
      {take && (
        <>
          {/* biome-ignore lint/a11y/useMediaCaption: the person has just spoken it. */}
          <audio ref={voice} src={take.url} controls aria-label="Your voice" />
          <p class="muted" role="status">
            {durationText(take.seconds * secondMs)} · from the first frame of the video
          </p>
        </>
      )}
      {isOffered && <p role="status">{`Unsent recording · ${durationText(resumable.seconds * secondMs)}`}</p>}
      {error && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {uploaded !== undefined && <ProgressBar label="Uploading the recording" share={uploaded} />}
      <div class="line wrap">
        {(stream || state === 'preparing') && <MicrophoneControls use="recording" />}
        {isOffered && <UnsentButtons recorder={recorder} />}
        {((resting && !isOffered) || state === 'preparing') && (
          <Button
            large
            variant="primary"
            icon="microphone"
            busy={state === 'preparing'}
            disabled={!playable}
            onClick={recorder.prepare}
          >
            Start microphone
          </Button>
        )}
        {state === 'ready' && (
          <Button large variant="primary" onClick={recorder.start}>
            Record
          </Button>
        )}
        {recording && (
          <Button large variant="primary" icon="stop" onClick={recorder.stop}>
            Stop
          </Button>
        )}
        {(state === 'ready' || (state === 'recording' && !started)) && (
          <Button large variant="ghost" onClick={recorder.discard}>
            Cancel
          </Button>
        )}
        {state === 'ready' && <DeviceSelect kind="audio" choice={devices} onChoose={recorder.chooseDevice} />}
        {take && (
          <>
            <Button large variant="primary" busy={isSending} onClick={() => answer(take)}>
              Send
            </Button>
            <Button large disabled={isSending} onClick={playTogether}>
              Play with video
            </Button>
            <Button large disabled={isSending} onClick={recorder.retake}>
              Retake
            </Button>
          </>
        )}
      </div>
    </div>
  );
}
