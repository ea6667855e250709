import { secondMs } from '../../../../common/time/durations.ts';

/** A phone that saves power may load nothing before somebody presses play. */
const longestWaitMs = 5 * secondMs;

/** How long a file plays; 0 when it is no sound or film that this browser reads. */
export async function mediaSeconds(file: Blob): Promise<number> {
  const [kind] = file.type.split('/');
  if (kind !== 'audio' && kind !== 'video') return 0;
  const player = document.createElement(kind);
  const url = URL.createObjectURL(file);
  try {
    return await new Promise((resolve) => {
      player.preload = 'metadata';
      player.onloadedmetadata = () => resolve(Number.isFinite(player.duration) ? player.duration : 0);
      player.onerror = () => resolve(0);
      setTimeout(resolve, longestWaitMs, 0);
      player.src = url;
    });
  } finally {
    player.removeAttribute('src');
    URL.revokeObjectURL(url);
  }
}
