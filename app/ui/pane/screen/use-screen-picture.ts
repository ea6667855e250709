import { useEffect, useState } from 'preact/hooks';
import { errorText, systemErrorCode } from '../../../../common/errors.ts';
import type { ScreenPicture } from '../../../../common/records/computer-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';

const pauseMs = 2000;
const forGood = ['forbidden', 'bad_request', 'not_found'];

/** The PC's screen, again and again while `live`. A picture that fails leaves the last one. */
export function useScreenPicture(live: boolean): { picture?: ScreenPicture; error?: string } {
  const [picture, setPicture] = useState<ScreenPicture>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    if (!live) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;

    async function look(): Promise<void> {
      const taken = await rpc.call('computer.preview', {}).catch((failure: unknown) => ({ failure }));
      if (isOver) return;
      const failed = 'failure' in taken;
      setError(failed ? errorText(taken.failure) : undefined);
      if (!failed) setPicture(taken);
      if (!failed || !forGood.includes(systemErrorCode(taken.failure) ?? '')) timer = setTimeout(look, pauseMs);
    }

    void look();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [live]);
  return { picture, error };
}
