import { useState } from 'preact/hooks';
import { Sheet } from '../controls/layers/dialog.tsx';
import { compactLayout } from '../foundation/layout.ts';
import { desktopLayout, phoneLayout } from './film/tour-layout.ts';
import { makeTour } from './film/tour-state.ts';
import { closeTour, tourAutoplay } from './open-tour.ts';
import { TourPlayer } from './tour-player.tsx';

/** The film "How to send feedback". Its variant stays while it is open; the bubble's chapter needs the desktop app. */
export function TourDialog() {
  const [tour] = useState(() => makeTour(compactLayout.peek() ? phoneLayout : desktopLayout, false));
  return (
    <Sheet open title="How to send feedback" width={tour.layout.w + 50} onClose={closeTour}>
      <TourPlayer tour={tour} autoplay={tourAutoplay.peek()} onDone={closeTour} />
    </Sheet>
  );
}
