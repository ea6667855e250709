import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { calendarSourceList } from '../../data/lists.ts';

/** Adds a calendar; why that failed stands in the row. */
export function useAddSource() {
  const [failure, setFailure] = useState<string>();
  const [busy, run] = useBusyAction();

  /** Whether the calendar was added. */
  async function add(call: () => Promise<unknown>): Promise<boolean> {
    setFailure(undefined);
    const added = await run(async () => {
      try {
        await call();
      } catch (error) {
        setFailure(errorText(error));
        return false;
      }
      await calendarSourceList.reload();
      return true;
    });
    return added === true;
  }

  return { busy, failure, add };
}
