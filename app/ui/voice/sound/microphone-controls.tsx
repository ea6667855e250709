import { signal } from '@preact/signals';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { MicrophoneUse } from './microphones.ts';
import './microphone-controls.css';

const inView = signal<readonly { use: MicrophoneUse }[]>([]);

/** The person sees there that the microphone is on, and can end it. */
export function hasControlsInView(use: MicrophoneUse): boolean {
  return inView.value.some((controls) => controls.use === use);
}

/** Stands, without a size, beside the controls of a microphone. Once they are out of sight, the frame has to show it. */
export function MicrophoneControls({ use }: { use: MicrophoneUse }) {
  const place = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!place.current) return undefined;
    const controls = { use };
    const see = (isSeen: boolean) => {
      const others = inView.peek().filter((other) => other !== controls);
      inView.value = isSeen ? [...others, controls] : others;
    };
    see(true);
    const observer = new IntersectionObserver((entries) => see(entries.at(-1)?.isIntersecting === true));
    observer.observe(place.current);
    return () => {
      observer.disconnect();
      see(false);
    };
  }, [use]);
  return <i ref={place} class="microphone-controls" />;
}
