import { useEffect, useState } from 'preact/hooks';
import type { Cue } from '../../../../common/blocks/block.ts';
import { clamp } from '../../../../common/clamp.ts';
import { durationText, secondMs } from '../../../../common/time/durations.ts';
import { classes } from '../../controls/classes.ts';
import { ProgressBar } from '../../conversation/blocks/progress-bar.tsx';
import { linePace, paceHint } from '../prompter/speaking-pace.ts';

interface VoiceOverStageProps {
  cues: Cue[];
  video: HTMLVideoElement | null;
  recording: boolean;
  /** What is left of the countdown. */
  count?: number;
  /** The video stands still until more of it has come. */
  waiting?: boolean;
  /** The speaker's pace. */
  wpm?: number;
}

const lateShare = 0.85;

/** The line to speak now, with the time that is left for it. */
export function VoiceOverStage({ cues, video, recording, count, waiting, wpm }: VoiceOverStageProps) {
  const time = useVideoTime(video, recording);
  const { current, share, left, next, until } = cueAt(cues, time);
  const asked = current ? linePace(current) : 0;
  const hint = recording && paceHint(asked, wpm);
  return (
    <div class="voice-over-stage">
      {count !== undefined && (
        <p class="count" role="status" aria-label={`Starts in ${count}`}>
          {count}
        </p>
      )}
      {cues.length > 0 && <p class="cue">{current?.text ?? (recording && next ? '…' : ' ')}</p>}
      {recording && (
        <>
          {current && (
            <div class={classes(share > lateShare && 'late')}>
              <ProgressBar label="Time left in this line" share={share} />
            </div>
          )}
          <p class="line wrap muted">
            {waiting && <strong role="status">Loading the video…</strong>}
            {current && <span>{`${left.toFixed(1)} s left`}</span>}
            {asked > 0 && <span title="Words per minute this line asks for">{`≈ ${asked} wpm`}</span>}
            {hint && <strong>{hint}</strong>}
            {!current && next && <span>{`Next line in ${until.toFixed(1)} s`}</span>}
            <span class="clock">{durationText(time * secondMs)}</span>
          </p>
        </>
      )}
      {next && <p class="muted">{next.text}</p>}
    </div>
  );
}

/** Where the video is, in seconds, while it plays. */
function useVideoTime(video: HTMLVideoElement | null, playing: boolean): number {
  const [time, setTime] = useState(0);
  useEffect(() => {
    if (!video || !playing) return undefined;
    let frame = requestAnimationFrame(follow);
    function follow(): void {
      setTime(video?.currentTime ?? 0);
      frame = requestAnimationFrame(follow);
    }
    return () => {
      cancelAnimationFrame(frame);
      setTime(0);
    };
  }, [video, playing]);
  return time;
}

interface CuePlace {
  /** The line to speak now, the share of its time that is over, and the seconds that are left. */
  current?: Cue;
  share: number;
  left: number;
  /** The line after this time, and the seconds until it begins. */
  next?: Cue;
  until: number;
}

export function cueAt(cues: readonly Cue[], time: number): CuePlace {
  const next = cues.find(({ start }) => start > time);
  const current = cues.slice(0, next ? cues.indexOf(next) : undefined).findLast(({ end }) => end > time);
  return {
    current,
    share: current ? clamp((time - current.start) / (current.end - current.start), 0, 1) : 0,
    left: current ? Math.max(0, current.end - time) : 0,
    next,
    until: next ? next.start - time : 0,
  };
}
