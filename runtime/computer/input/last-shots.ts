import { throwBadRequest } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { ComputerActor } from '../computer-actor.ts';
import type { Screenshot } from '../pictures/screenshot.ts';

const mostCallers = 100;

/** Which part of the screen each agent's last picture showed: agents name points in its pixels. */
export class LastShots {
  readonly #shots = new Map<string, Pick<Screenshot, 'origin' | 'scale'>>();

  remember({ key }: ComputerActor, { origin, scale }: Screenshot): void {
    this.#shots.delete(key);
    this.#shots.set(key, { origin, scale });
    keepNewest(this.#shots, mostCallers);
  }

  toScreen({ x, y }: Point, caller: ComputerActor | undefined): Point {
    const shot = this.#shots.get(caller?.key ?? '');
    if (!shot) throwBadRequest('No screenshot yet: take computer.screenshot first, or pass screen coordinates.');
    const { origin, scale } = shot;
    return { x: Math.round(origin.x + x * scale), y: Math.round(origin.y + y * scale) };
  }
}
