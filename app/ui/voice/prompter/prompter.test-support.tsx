// A page of nothing but a prompter, for the tests that try it in a browser.
import '../../tokens.css';
import '../../base.css';
import { render } from 'preact';
import { watchCompactLayout } from '../../foundation/layout.ts';
import { Prompter, type PrompterProps } from './prompter.tsx';

const show = (props: PrompterProps) => {
  const page = document.querySelector('#app');
  if (page) render(<Prompter {...props} />, page);
};

watchCompactLayout();
Object.assign(globalThis, { showPrompter: show });
