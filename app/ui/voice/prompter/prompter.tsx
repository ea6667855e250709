import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button, IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { listen } from '../../controls/listen.ts';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import type { LiveWords } from './live-words.ts';
import { ScriptScroll } from './script-scroll.ts';
import './prompter.css';

export interface PrompterProps {
  script?: string;
  bullets?: string[];
  /** The recording has started and goes on. */
  running: boolean;
  /** Of the speaker. */
  words: LiveWords;
}

/** Pixels a second. */
const speeds = [12, 20, 30, 42, 56];

/** A script that scrolls by itself while somebody reads it out, and keeps to their pace once their words are heard. */
export function Prompter({ script = '', bullets = [], running, words: { text: heard, wpm, note } }: PrompterProps) {
  const box = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const scroll = useRef<ScriptScroll>(undefined);
  const [measured, setMeasured] = useState({ scrolls: false, count: 0 });
  const [following, setFollowing] = useState(false);
  const [paused, setPaused] = useState(false);
  const [level, setLevel] = useState(1);
  const latestLevel = useLatest(level);
  const { scrolls } = measured;
  const text = JSON.stringify([script, bullets]);

  useLayoutEffect(() => {
    if (!box.current || !content.current) return undefined;
    const own = new ScriptScroll(box.current, content.current);
    scroll.current = own;
    const measure = () => {
      const fits = !own.measure();
      setMeasured(({ count }) => ({ scrolls: !fits, count: count + 1 }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box.current);
    observer.observe(content.current);
    return () => {
      observer.disconnect();
      own.clear();
    };
  }, [text]);

  // Once no more is heard, it would wait at the last word for ever.
  const followed = note ? '' : heard;
  useLayoutEffect(() => setFollowing(scroll.current?.follow(followed, wpm) ?? false), [followed, wpm, measured]);

  useLayoutEffect(() => {
    if (!running) setPaused(false);
  }, [running]);

  const moves = running && scrolls && !paused;
  // All that hangs on `running` ends with the press: an effect after painting would scroll on, or pause the next recording.
  useLayoutEffect(
    () => (moves ? scroll.current?.run(() => speeds[latestLevel.current] ?? 0) : undefined),
    [moves, text],
  );

  const mayPause = running && scrolls;
  useLayoutEffect(() => {
    if (!mayPause || !box.current) return undefined;
    return listen(box.current, 'click', (event) => event.defaultPrevented || setPaused((before) => !before));
  }, [mayPause]);

  return (
    <div class="prompter">
      <section
        ref={box}
        class={classes('script-box', !scrolls && 'whole', paused && 'paused')}
        aria-label="Script"
        tabIndex={scrolls ? 0 : undefined}
      >
        <div ref={content}>
          {script && <MarkdownView text={script} />}
          {bullets.length > 0 && (
            <ul>
              {bullets.map((bullet, place) => (
                <li key={place}>{bullet}</li>
              ))}
            </ul>
          )}
        </div>
        {scrolls && <div class="script-end" />}
      </section>
      {scrolls && (
        <div class="line">
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would take the style of the form around it. */}
          <div
            role="group"
            class="line speed"
            aria-label="Scroll speed"
            title={following ? 'The script follows your pace' : undefined}
          >
            <IconButton
              icon="minus"
              size="small"
              label="Slower"
              disabled={following || level === 0}
              onClick={() => setLevel(level - 1)}
            />
            <span>{level + 1}</span>
            <IconButton
              icon="plus"
              size="small"
              label="Faster"
              disabled={following || level === speeds.length - 1}
              onClick={() => setLevel(level + 1)}
            />
          </div>
          {running && (
            <Button variant="ghost" onClick={() => setPaused(!paused)}>
              {paused ? 'Resume' : 'Pause'}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
