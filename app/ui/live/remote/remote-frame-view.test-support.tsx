// A played live picture, for the tests that use it with real hands.

import type { LiveInput } from '../../../../common/browser/live-input.ts';
import '../../tokens.css';
import '../../base.css';
import { signal } from '@preact/signals';
import { createRef, type RefObject, render } from 'preact';
import { RemoteFrameView, type RemoteFrameViewProps } from './remote-frame-view.tsx';

function drawPicture(width: number, height: number): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d');
  for (let x = 0; pen && x < width; x += 100) {
    for (let y = 0; y < height; y += 100) {
      pen.fillStyle = `hsl(${(x + y) / 5} 60% 70%)`;
      pen.fillRect(x, y, 98, 98);
    }
  }
  return canvas.toDataURL('image/jpeg').replace(/^.*,/, '');
}

const keys: RefObject<HTMLInputElement | null> = createRef();

/** The tests read and change it. */
const played = {
  sent: [] as LiveInput[],
  errors: [] as unknown[],
  scales: [] as number[],
  keys,
  props: signal<Partial<RemoteFrameViewProps>>({}),
};
Object.assign(globalThis, { played });

const frame = { agentId: 'a', tab: 't1', data: drawPicture(1200, 800), width: 1200, height: 800, at: 1 };

function PlayedView() {
  return (
    <main style={{ display: 'flex', width: '100vw', height: '100vh' }}>
      <RemoteFrameView
        frame={frame}
        takeover
        alt="Browser of Ada"
        send={async (_tab, input) => void played.sent.push(input)}
        onError={(error) => played.errors.push(error)}
        onZoom={(zoom) => {
          played.scales.push(zoom);
          played.props.value = { ...played.props.value, zoom };
        }}
        keys={keys}
        {...played.props.value}
      />
    </main>
  );
}

const place = document.querySelector('#app');
if (place) render(<PlayedView />, place);
