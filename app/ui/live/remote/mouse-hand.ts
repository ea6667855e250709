import type { MouseButton, PicturePoint } from '../../../../common/browser/live-input.ts';
import { clamp } from '../../../../common/clamp.ts';
import { buttonName, modifierBits, wheelPixels } from './remote-input.ts';
import type { ShownPicture } from './shown-picture.ts';

/** The browser's own bits for left, right and middle. */
const knownButtons = 7;

/** A mouse on the picture. A button that went down there is released there, too. */
export class MouseHand {
  readonly #held = new Set<MouseButton>();
  #last?: PicturePoint;

  constructor(private readonly picture: ShownPicture) {}

  down(event: MouseEvent): void {
    const point = this.#follow(event);
    const button = buttonName(event.button);
    if (!point || !button) return;
    event.preventDefault();
    this.#held.add(button);
    this.#press('down', button, point, event);
  }

  up(event: MouseEvent): void {
    const button = buttonName(event.button);
    const point = this.#follow(event) ?? this.#last;
    if (button && point && this.#held.delete(button)) this.#press('up', button, point, event);
  }

  move(event: MouseEvent): void {
    const point = this.#follow(event);
    if (!point) return;
    const buttons = event.buttons & knownButtons;
    this.picture.send({ kind: 'mouse', type: 'move', ...point, buttons, modifiers: modifierBits(event) });
  }

  leave(event: MouseEvent): void {
    const point = this.#last;
    for (const button of this.#held) if (point) this.#press('up', button, point, event);
    this.#held.clear();
  }

  wheel(event: WheelEvent): void {
    const point = this.picture.frameAt(this.picture.pointOf(event));
    if (!point) return;
    event.preventDefault();
    this.picture.send({
      kind: 'wheel',
      ...point,
      deltaX: wheelPixels(event.deltaX, event.deltaMode),
      deltaY: wheelPixels(event.deltaY, event.deltaMode),
      modifiers: modifierBits(event),
    });
  }

  #follow(event: MouseEvent): PicturePoint | undefined {
    const point = this.picture.frameAt(this.picture.pointOf(event));
    if (point) this.#last = point;
    return point;
  }

  #press(type: 'down' | 'up', button: MouseButton, point: PicturePoint, event: MouseEvent): void {
    this.picture.send({
      kind: 'mouse',
      type,
      ...point,
      button,
      buttons: event.buttons & knownButtons,
      clicks: clamp(event.detail, 1, 3),
      modifiers: modifierBits(event),
    });
  }
}
