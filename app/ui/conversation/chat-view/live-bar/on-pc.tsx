import { useOtherPlace } from '../../../data/company-pcs.ts';

/** Behind the work of another PC. */
export function OnPc({ deviceId }: { deviceId: string }) {
  return <> · on {useOtherPlace({ deviceId })?.name ?? 'another PC'}</>;
}
