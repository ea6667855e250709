import { Component, type ComponentType, type FunctionComponent, h } from 'preact';

/** A view that renders again only when one of its props is another value, or a signal it reads changes. */
export function memo<Props extends object>(View: FunctionComponent<Props>): ComponentType<Props> {
  return class extends Component<Props> {
    override shouldComponentUpdate(next: Props): boolean {
      const names = Object.keys({ ...this.props, ...next });
      return names.some((name) => Reflect.get(this.props, name) !== Reflect.get(next, name));
    }

    override render() {
      return h(View, this.props);
    }
  };
}
