import { type ComponentChild, render } from 'preact';
import { LazyTaskChip } from '../../tasks/chip/lazy-task-chip.ts';
import { CodeView } from './code-view.tsx';

/** A text may be nothing but numbers that look like tasks. What stands behind so many stays as it was written. */
const mostViews = 300;

interface Block {
  html: string;
  node: ChildNode;
  /** The elements in it that hold a view of their own. */
  hosts: Element[];
}

/**
 * Sanitised HTML in a container. Blocks that are unchanged stay the same elements, so that text which streams in
 * leaves alone what is finished above it, and what the person has selected there.
 */
export class MarkdownContent {
  #blocks: Block[] = [];

  show(html: string, container: HTMLElement): void {
    const template = document.createElement('template');
    template.innerHTML = html;
    const nodes = [...template.content.childNodes];
    const changed = nodes.findIndex((node, index) => sourceOf(node) !== this.#blocks[index]?.html);
    this.clear(changed < 0 ? nodes.length : changed);
    const inControl = container.closest('button, label') !== null;
    let room = mostViews - this.#blocks.flatMap(({ hosts }) => hosts).length;
    for (const node of nodes.slice(this.#blocks.length)) {
      const source = sourceOf(node);
      const holder = document.createDocumentFragment();
      holder.append(node);
      const hosts = inControl ? unlink(holder) : mountViews(holder, room);
      room -= hosts.length;
      this.#blocks.push({ html: source, node: holder.firstChild ?? node, hosts });
      container.append(holder);
    }
  }

  clear(from = 0): void {
    for (const { node, hosts } of this.#blocks.splice(from)) {
      for (const host of hosts) render(null, host);
      node.remove();
    }
  }
}

function sourceOf(node: ChildNode): string {
  return node instanceof Element ? node.outerHTML : `#${node.textContent}`;
}

/** Code inside lists and quotes gets the same view as a fence of its own, and a task's id becomes its chip. */
function mountViews(within: ParentNode, most: number): Element[] {
  // A wide one is scrolled by the keyboard too.
  for (const table of within.querySelectorAll('table')) table.tabIndex = 0;
  const mount = (place: Element, tag: string, view: ComponentChild) => {
    const host = document.createElement(tag);
    place.replaceWith(host);
    render(view, host);
    return host;
  };
  return [...within.querySelectorAll<HTMLElement>('pre, [data-task]')].slice(0, most).map((place) => {
    const id = place.dataset.task;
    if (id) return mount(place, 'span', <LazyTaskChip id={id} text={id} />);
    return mount(place, 'div', <CodeView code={place.textContent.replace(/\n$/, '')} />);
  });
}

/** A click on a button's words does what the button says, and nothing else. */
function unlink(within: ParentNode): Element[] {
  for (const link of within.querySelectorAll('a'))
    for (const name of link.getAttributeNames()) link.removeAttribute(name);
  return [];
}
