import { signal } from '@preact/signals';

/** The id of the file that `toggleAudio` plays. */
export const playingAudio = signal<string | null>(null);

let player: HTMLMediaElement | undefined;

/** One sound at a time in the page. */
export function playAlone(next?: HTMLMediaElement): void {
  if (next === player) return;
  player?.pause();
  player = next;
  playingAudio.value = null;
}

export function stopAudio(fileId: string): void {
  if (playingAudio.peek() === fileId) playAlone();
}

export function toggleAudio(fileId: string, address: string): void {
  if (playingAudio.peek() === fileId) {
    playAlone();
    return;
  }
  const audio = new Audio(address);
  const ended = () => player === audio && playAlone();
  playAlone(audio);
  playingAudio.value = fileId;
  audio.onended = audio.onerror = ended;
  audio.play().catch(ended);
}
