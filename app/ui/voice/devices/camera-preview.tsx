import type { Ref } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import './camera-preview.css';

interface CameraPreviewProps {
  stream?: MediaStream;
  /** As the person knows themselves from a mirror. */
  mirrored: boolean;
  video?: Ref<HTMLVideoElement>;
}

export function CameraPreview({ stream, mirrored, video }: CameraPreviewProps) {
  const own = useRef<HTMLVideoElement>(null);
  const shown = (video ?? own) as typeof own;
  useLayoutEffect(() => {
    if (shown.current) shown.current.srcObject = stream ?? null;
  }, [stream]);
  return <video ref={shown} class="camera-preview" data-mirrored={mirrored || undefined} autoplay muted playsInline />;
}
