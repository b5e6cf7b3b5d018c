/** Starts the page of every window: reads which window it is, loads that screen's code and shows it. */

import './look/index.css';
import { createRoot } from 'react-dom/client';
import { bridge } from './bridge.ts';
import { QuestionHost } from './controls/questions.tsx';
import { loadScreen, routes } from './routes.ts';
import { readWindowParam } from './window-params.ts';

const route = routes[readWindowParam('window')];
// Loaded before the first render: a screen must listen to events as soon as the page stands.
const Screen = route && (await loadScreen(route));

createRoot(document.getElementById('root')!).render(
  <>
    {Screen && <Screen onClose={() => void bridge().close?.()} {...route.props} />}
    <QuestionHost />
  </>,
);
