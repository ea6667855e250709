import { session } from '../../foundation/link/session.ts';
import { CalendarsSection } from './calendars-section.tsx';
import { WorkingHours } from './working-hours.tsx';

export function CalendarPage() {
  return (
    <>
      {session.value?.kind !== 'person' && <WorkingHours />}
      <CalendarsSection />
    </>
  );
}
