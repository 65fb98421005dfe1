import { Bot, FileCode, Folder, Mic } from 'lucide-react';
import { type TextKey, useText } from '../../texts.ts';

/** The last part of a text's key: "maestro.plan" for "onboarding.intro.visual.maestro.plan". */
type Label<K = TextKey> = K extends `onboarding.intro.visual.${infer Name}` ? Name : never;
type Labels = readonly Label[];

const SCENES = {
  signal: () => <CardFlow labels={['brief', 'plan', 'ship']} />,
  workspace: WorkspaceScene,
  maestro: () => <MaestroScene labels={['maestro.plan', 'maestro.delegate', 'maestro.review']} />,
  squad: () => <MaestroScene labels={['squad.pilot', 'squad.builder', 'squad.reviewer']} />,
  panes: PaneScene,
  board: () => <CardFlow labels={['boardBacklog', 'boardBuilding', 'boardQa', 'boardDone']} />,
  memory: MemoryScene,
  voice: VoiceScene,
  journey: () => <CardFlow labels={['journeyWorkspace', 'journeyMission', 'journeyEvidence']} />,
};
export type IllustrationKind = keyof typeof SCENES;

/** A picture of a slide's idea. It only decorates. */
export function IntroIllustration({ kind }: { kind: IllustrationKind }) {
  const Scene = SCENES[kind];
  return (
    <div className="intro-picture" aria-hidden>
      <Scene />
    </div>
  );
}

const useLabel = () => {
  const t = useText();
  return (label: Label) => t(`onboarding.intro.visual.${label}`);
};

function CardFlow({ labels }: { labels: Labels }) {
  const text = useLabel();
  return (
    <div className="scene-cards">
      {labels.map((label, index) => (
        <div key={label} className="scene-card" style={{ animationDelay: `${index * 80}ms` }}>
          <i className="scene-accent" />
          {text(label)}
          <i className="scene-line" />
        </div>
      ))}
    </div>
  );
}

function WorkspaceScene() {
  const text = useLabel();
  const entries: Labels = ['workspace.src', 'workspace.packages', 'workspace.readme', 'workspace.packageJson'];
  return (
    <div className="scene-card scene-files">
      <b>
        <Folder className="icon accent" />
        {text('workspace.project')}
      </b>
      {entries.map((label, index) => (
        <span key={label} style={{ marginLeft: index % 2 ? 12 : 0 }}>
          {index < 2 ? <Folder className="icon icon-12" /> : <FileCode className="icon icon-12" />}
          {text(label)}
        </span>
      ))}
    </div>
  );
}

const ORBIT = 76;

/** A robot with its helpers around it. */
function MaestroScene({ labels }: { labels: Labels }) {
  const text = useLabel();
  return (
    <div className="scene-orbit" style={{ width: 2 * ORBIT, height: 2 * ORBIT }}>
      <span className="scene-robot">
        <Bot className="icon" />
      </span>
      {labels.map((label, index) => {
        const angle = ((index * 120 - 90) / 180) * Math.PI;
        return (
          <span
            key={label}
            className="scene-helper"
            style={{ left: ORBIT + ORBIT * Math.cos(angle), top: ORBIT + ORBIT * Math.sin(angle) }}
          >
            {text(label)}
          </span>
        );
      })}
    </div>
  );
}

function PaneScene() {
  const text = useLabel();
  const panes: Labels = ['panes.maestro', 'panes.agentCode', 'panes.agentTest', 'panes.agentReview'];
  return (
    <div className="scene-panes">
      {panes.map((label, index) => (
        <div key={label}>
          <b>{text(label)}</b>
          {Array.from({ length: index + 2 }, (_, line) => (
            <i key={line} className="scene-line" style={{ width: `${88 - ((line * 23 + index * 11) % 50)}%` }} />
          ))}
        </div>
      ))}
    </div>
  );
}

function MemoryScene() {
  const text = useLabel();
  const labels: Labels = ['memory.architecture', 'memory.conventions', 'memory.context'];
  return (
    <div className="scene-stack">
      {labels.map((label, index) => (
        <div key={label} className="scene-card" style={{ marginLeft: index * 12 }}>
          {text(label)}
          <i className="scene-accent" />
        </div>
      ))}
    </div>
  );
}

function VoiceScene() {
  return (
    <div className="scene-voice">
      <span className="scene-robot">
        <Mic className="icon" />
      </span>
      <div>
        {[25, 46, 65, 40, 77, 53, 31].map((height, index) => (
          <i key={height} style={{ height: `${height}%`, animationDelay: `${index * 100}ms` }} />
        ))}
      </div>
    </div>
  );
}
