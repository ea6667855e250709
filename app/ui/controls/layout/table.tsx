import './facts.css';
import './table.css';
import { type ComponentChildren, Fragment } from 'preact';

/** A cell with the class "number" stands at the right. */
export function Table({ label, children }: { label?: string; children: ComponentChildren }) {
  return (
    <table class="table" aria-label={label}>
      {children}
    </table>
  );
}

/** Names with their values, in two columns. */
export function Facts({ facts }: { facts: [name: string, value: ComponentChildren][] }) {
  return (
    <dl class="facts">
      {facts.map(([name, value]) => (
        <Fragment key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
