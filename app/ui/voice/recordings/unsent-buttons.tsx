import { Button } from '../../controls/button.tsx';
import type { Recording } from './recording.ts';

/** For a recording of an earlier visit that was never sent. */
export function UnsentButtons({ recorder }: { recorder: Pick<Recording, 'resume' | 'forget'> }) {
  return (
    <>
      <Button large variant="primary" icon="arrow-counter-clockwise" onClick={recorder.resume}>
        Resume unsent recording
      </Button>
      <Button large variant="ghost" onClick={recorder.forget}>
        Discard
      </Button>
    </>
  );
}
