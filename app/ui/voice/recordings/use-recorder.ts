import { useEffect, useState } from 'preact/hooks';
import type { RecordingKind } from '../devices/recording-kind.ts';
import { Recording, type RecordingOptions } from './recording.ts';

/** A recorder for as long as the view is there. */
export function useRecorder(
  kind: RecordingKind,
  options: RecordingOptions = {},
  begin = (recording: Recording): unknown => recording.findUnsent(),
): Recording {
  const [recording] = useState(() => new Recording(kind, { ...options }));
  useEffect(() => {
    void begin(recording);
    return () => recording.close();
  }, []);
  useEffect(() => void recording.moveTo(options.draftKey), [options.draftKey]);
  return recording;
}
