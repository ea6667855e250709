interface CursorPoint {
  x: number;
  y: number;
  /** Milliseconds from the start. */
  t: number;
  /** Lean in degrees. */
  r?: number;
}

interface Cursor {
  box: HTMLElement;
  arrow: SVGElement;
  label: HTMLElement;
  ring: HTMLElement;
  /** Nothing until it was placed. */
  at?: { x: number; y: number; r: number };
  frame?: number;
  hide?: ReturnType<typeof setTimeout>;
}

/** Draws agents' pointers over a page, which neither sees nor feels them. */
export function agentCursors() {
  const svg = 'http://www.w3.org/2000/svg';
  const shownMs = 4000;
  const cursors = new Map<string, Cursor>();
  let host: HTMLElement | undefined;
  let drawnOn: ShadowRoot | undefined;

  /** The page may remove it. */
  const layer = (): ShadowRoot => {
    if (host?.isConnected && drawnOn) return drawnOn;
    cursors.clear();
    host = document.createElement('div');
    host.setAttribute('aria-hidden', 'true');
    const look = { position: 'fixed', inset: '0', 'z-index': '2147483647', 'pointer-events': 'none', display: 'block' };
    host.style.setProperty('all', 'initial', 'important');
    for (const [name, value] of Object.entries(look)) host.style.setProperty(name, value, 'important');
    drawnOn = host.attachShadow({ mode: 'closed' });
    document.documentElement.append(host);
    return drawnOn;
  };
  const add = (tag: string, style: string, to: Node): HTMLElement => {
    const element = document.createElement(tag);
    element.style.cssText = style;
    return to.appendChild(element);
  };
  const make = (): Cursor => {
    const box = add('div', 'position:absolute;left:0;top:0;opacity:0;transition:opacity .3s', layer());
    const ring = add('div', 'position:absolute;left:-14px;top:-14px;width:28px;height:28px;opacity:0', box);
    ring.style.cssText += ';box-sizing:border-box;border-radius:50%;border:3px solid';
    const arrow = document.createElementNS(svg, 'svg');
    for (const [name, value] of Object.entries({ width: '22', height: '22', viewBox: '0 0 22 22' }))
      arrow.setAttribute(name, value);
    arrow.style.cssText = 'position:absolute;left:-3px;top:-3px;transform-origin:3px 3px;overflow:visible';
    const path = document.createElementNS(svg, 'path');
    path.setAttribute('d', 'M3 3 L18.2 8.9 Q19.4 9.5 18.1 10.1 L11.9 12 L10 18.2 Q9.4 19.4 8.8 18.2 Z');
    path.style.cssText = 'stroke:#fff;stroke-width:1.3;stroke-linejoin:round';
    arrow.append(path);
    box.append(arrow);
    const label = add('div', 'position:absolute;left:16px;top:14px;max-width:180px;box-sizing:border-box', box);
    label.style.cssText +=
      ';padding:2px 7px;border-radius:8px;color:#fff;font:600 11px/15px system-ui,sans-serif;white-space:nowrap;overflow:hidden;text-overflow:ellipsis';
    return { box, arrow, label, ring };
  };
  const place = (cursor: Cursor, x: number, y: number, r: number) => {
    cursor.at = { x, y, r };
    cursor.box.style.transform = `translate(${x}px,${y}px)`;
    cursor.arrow.style.transform = `rotate(${r}deg)`;
  };
  const hide = (id: string) => {
    const cursor = cursors.get(id);
    if (!cursor) return;
    clearTimeout(cursor.hide);
    cursor.box.style.opacity = '0';
  };
  const arrive = (id: string, cursor: Cursor, click: boolean) => {
    if (cursor.at?.r) {
      const turn = [{ transform: `rotate(${cursor.at.r}deg)` }, { transform: 'rotate(0)' }];
      cursor.arrow.animate(turn, { duration: 150, easing: 'ease-out' });
      place(cursor, cursor.at.x, cursor.at.y, 0);
    }
    const grow = [
      { transform: 'scale(.4)', opacity: 0.9 },
      { transform: 'scale(1.5)', opacity: 0 },
    ];
    if (click) cursor.ring.animate(grow, { duration: 450, easing: 'ease-out' });
    cursor.hide = setTimeout(() => hide(id), shownMs);
  };

  const draw = (id: string, name: string, colour: string, path: CursorPoint[], click: boolean): void => {
    layer();
    const cursor = cursors.get(id) ?? make();
    cursors.set(id, cursor);
    cursor.label.textContent = name;
    cursor.label.style.background = colour;
    cursor.ring.style.borderColor = colour;
    cursor.arrow.style.fill = colour;
    const glow = /^#[\da-f]{6}$/i.test(colour) ? `${colour}8c` : colour;
    cursor.arrow.style.filter = `drop-shadow(0 0 4px ${glow}) drop-shadow(0 1px 2px rgba(0,0,0,.35))`;
    clearTimeout(cursor.hide);
    if (cursor.frame !== undefined) cancelAnimationFrame(cursor.frame);
    cursor.box.style.opacity = '1';
    const [first, last] = [path[0], path.at(-1)];
    if (!first || !last) return;

    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const leanOf = (point: CursorPoint) => (isCalm ? 0 : (point.r ?? 0));
    const from = cursor.at ? { ...cursor.at, t: 0 } : { x: first.x, y: first.y, r: 0, t: 0 };
    const way = [from, ...path];
    const begun = performance.now();
    const move = () => {
      const now = performance.now() - begun;
      const next = way.findIndex(({ t }) => t > now);
      const [a, b] = [way[next - 1], way[next]];
      if (!a || !b) {
        place(cursor, last.x, last.y, cursor.at?.r ?? 0);
        arrive(id, cursor, click);
        return;
      }
      const part = (now - a.t) / (b.t - a.t);
      const between = (one: number, other: number) => one + (other - one) * part;
      const lean = b === last ? leanOf(a) : between(leanOf(a), leanOf(b));
      place(cursor, between(a.x, b.x), between(a.y, b.y), lean);
      cursor.frame = requestAnimationFrame(move);
    };
    move();
  };
  return { cursors, layer, draw, hide };
}
