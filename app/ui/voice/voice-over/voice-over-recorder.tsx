import { useEffect, useRef, useState } from 'preact/hooks';
import { isFileId } from '../../../../common/ids.ts';
import { durationText, secondMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { runOrNotify, toastError } from '../../controls/notices/toasts.ts';
import type { WidgetProps } from '../../conversation/blocks/asks/widget.ts';
import { MediaUnplayable } from '../../conversation/blocks/media/media-notes.tsx';
import { useMediaSource } from '../../conversation/blocks/media/use-media-source.tsx';
import { ProgressBar } from '../../conversation/blocks/progress-bar.tsx';
import { tokenMediaProps } from '../../data/files/stored-file-url.ts';
import { uploadInPieces } from '../../data/files/upload-file.ts';
import { useLiveWords } from '../prompter/live-words.ts';
import { VoiceOver, type VoiceTake } from './voice-over.ts';
import { VoiceOverStage } from './voice-over-stage.tsx';
import './voice-over.css';

interface VoiceOverProps extends WidgetProps<'record'> {
  maxBytes?: number;
}

/** Plays a silent video, and records what the person says to it. */
export function VoiceOverRecorder({ block, draftKey, submit, busy, maxBytes }: VoiceOverProps) {
  const { video = '', fileId, cues = [], instructions, maxSeconds } = block;
  const [voiceOver] = useState(() => new VoiceOver());
  const voice = useRef<HTMLAudioElement>(null);
  const [uploaded, setUploaded] = useState<number>();
  const [broken, setBroken] = useState<string>();
  const { url, id, size, note } = useMediaSource({ src: video, fileId }, 'video');
  const { phase, error, count, stream, take } = voiceOver.state.value;
  const recording = phase === 'recording';
  const { wpm } = useLiveWords(stream, recording && cues.length > 0);
  const resting = phase === 'idle' || phase === 'error';
  const sending = busy || uploaded !== undefined;

  useEffect(() => () => voiceOver.close(), []);

  async function send({ blob, seconds }: VoiceTake): Promise<void> {
    if (maxBytes !== undefined && maxBytes < blob.size) {
      return toastError(new Error('This recording is too large. Record a shorter take.'), 'Upload failed');
    }
    setUploaded(0);
    const name = `voice-over-${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}.wav`;
    const stored = await runOrNotify(() => uploadInPieces(blob, name, { onProgress: setUploaded }), 'Upload failed');
    setUploaded(undefined);
    if (!stored) return;
    const answer = {
      file: stored.id,
      name: stored.name || name,
      mime: 'audio/wav',
      seconds: Math.round(seconds * 10) / 10,
      size: stored.size,
      video: [fileId, video].find(isFileId),
    };
    if (await submit(answer)) voiceOver.reset();
  }

  return (
    <div class="voice-over">
      {resting && instructions && <MarkdownView text={instructions} />}
      {url && broken === url && <MediaUnplayable kind="video" fileId={id} size={size} />}
      {url && broken !== url && (
        <video
          ref={(element) => {
            voiceOver.video = element;
          }}
          src={url}
          {...tokenMediaProps(url)}
          muted
          playsInline
          preload="auto"
          aria-label="Video to speak to"
          controls={resting || phase === 'ready'}
          onError={() => setBroken(url)}
        />
      )}
      {!url && note}
      {resting && cues.length > 0 && (
        <section aria-label="Lines to speak">
          <small>Lines to speak</small>
          {cues.map(({ text, start }, place) => (
            <p key={place} class="line">
              <span class="muted clock">{durationText(start * secondMs)}</span>
              <span>{text}</span>
            </p>
          ))}
        </section>
      )}
      {cues.length > 0 && (phase === 'ready' || phase === 'countdown' || recording) && (
        <VoiceOverStage cues={cues} time={voiceOver.time.value} recording={recording} count={count} wpm={wpm} />
      )}
      {take && (
        <>
          {/* biome-ignore lint/a11y/useMediaCaption: it was spoken a moment ago. */}
          <audio ref={voice} src={take.url} controls aria-label="Your voice" />
          <p class="muted" role="status">
            {durationText(take.seconds * secondMs)} · from the first frame of the video
          </p>
        </>
      )}
      {error && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {uploaded !== undefined && <ProgressBar label="Uploading" share={uploaded} />}
      <div class="line wrap">
        {(resting || phase === 'preparing') && (
          <Button
            large
            variant="primary"
            icon="microphone"
            busy={phase === 'preparing'}
            disabled={!url || broken === url}
            onClick={() => voiceOver.prepare()}
          >
            Start microphone
          </Button>
        )}
        {phase === 'ready' && (
          <Button large variant="primary" onClick={() => voiceOver.record(maxSeconds)}>
            Record
          </Button>
        )}
        {recording && (
          <Button large variant="primary" icon="stop" onClick={() => voiceOver.finish()}>
            Stop
          </Button>
        )}
        {(phase === 'ready' || phase === 'countdown') && (
          <Button large variant="ghost" onClick={() => voiceOver.reset()}>
            Cancel
          </Button>
        )}
        {take && (
          <>
            <Button large variant="primary" busy={sending} onClick={() => send(take)}>
              Send
            </Button>
            <Button large disabled={sending} onClick={() => voiceOver.playTogether(voice.current)}>
              Play with video
            </Button>
            <Button large disabled={sending} onClick={() => voiceOver.prepare()}>
              Retake
            </Button>
          </>
        )}
      </div>
    </div>
  );
}
