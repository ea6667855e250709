import { Centered } from '../controls/empty-state.tsx';
import { StatusHost } from '../controls/notices/status-host.tsx';
import { Spinner } from '../controls/spinner.tsx';
import { feedbackCells } from '../feedback/key/feedback-cells.tsx';
import { linkIsAway } from './connection/connection-facts.ts';
import { FrameHeader } from './header/frame-header.tsx';
import { ProfileButton } from './profile/profile-button.tsx';
import './opening-screen.css';

/**
 * Stands until the first data is there. Whatever the frame drew before would move: places, rights and widths are all
 * part of that data. Where the data doesn't come, the person still gets at their companies and at a report.
 */
export function OpeningScreen() {
  const profile = { id: 'profile', slot: <ProfileButton size={26} placement="bottom-end" /> };
  return (
    <main id="main" class="opening-screen">
      <FrameHeader cells={[...feedbackCells(), ...(linkIsAway.value ? [profile] : [])]} />
      <StatusHost />
      <Centered>
        <Spinner />
      </Centered>
    </main>
  );
}
