import { refuseNotBuilt } from '../../../not-built.ts';

/** A relative path is taken inside the workspace. One that leads out of it stays relative, and is refused later. */
export function contactStopPath(_path: string, _workspace: string | undefined): string {
  return refuseNotBuilt('contact stops');
}
