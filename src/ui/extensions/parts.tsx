/** What the screens of the marketplace, the skills and the plug-ins share. */
import { Check, Trash2, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, PageHead, Problem, RequestButton, useTwoClicks } from '../kit/index.ts';

export function ListPage({ title, subtitle, children }: { title: string; subtitle: string; children: ReactNode }) {
  return (
    <div className="page">
      <div className="page-column page-wide">
        <PageHead title={title} subtitle={subtitle} />
        <div className="grid grid-cols-1 gap-4">{children}</div>
      </div>
    </div>
  );
}

export function ExtensionTiles({ children }: { children: ReactNode }) {
  return <ul className="grid grid-cols-[repeat(auto-fill,minmax(232px,1fr))] gap-3">{children}</ul>;
}

/** One that can be installed. Its foot stays at the bottom, however long the texts of its neighbours are. */
export function ExtensionTile({ children, foot }: { children: ReactNode; foot: ReactNode }) {
  return (
    <li className="card flex flex-col p-4">
      {children}
      <div className="row mt-auto min-h-8 items-end justify-end">{foot}</div>
    </li>
  );
}

export function InstalledBadge({ children }: { children: ReactNode }) {
  return (
    <Badge accent="var(--color-online)">
      <Check className="icon icon-12" />
      {children}
    </Badge>
  );
}

export function Tags({ tags }: { tags: readonly string[] }) {
  return tags.length > 0 && <p className="faint text-11 wrap-anywhere">{tags.map((tag) => `#${tag}`).join(' ')}</p>;
}

export function Warnings({ warnings }: { warnings: readonly string[] }) {
  if (warnings.length === 0) return null;
  return (
    <p className="row warn text-11 items-start">
      <TriangleAlert className="icon icon-12 mt-0.5" />
      <span className="grow max-h-24 overflow-auto wrap-anywhere">{warnings.join(' · ')}</span>
    </p>
  );
}

interface RemoveButtonProps {
  label: string;
  /** What it says after the first press. */
  confirm: string;
  disabled?: boolean;
  remove: () => Promise<unknown> | undefined;
}

export function RemoveButton({ label, confirm, disabled, remove }: RemoveButtonProps) {
  const { armed, press, disarm } = useTwoClicks(remove);
  const name = armed ? confirm : label;
  return (
    <RequestButton
      variant={armed ? 'danger' : 'ghost'}
      size="xs"
      aria-label={name}
      title={name}
      icon={<Trash2 className="icon" />}
      disabled={disabled}
      request={press}
      onBlur={disarm}
    >
      {armed && name}
    </RequestButton>
  );
}

export interface Outcome {
  ok: boolean;
  text: string;
  /** The tooltip. */
  detail?: string;
}

export function OutcomeLine({ ok, text, detail }: Outcome) {
  if (!ok) return <Problem title={detail}>{text}</Problem>;
  return (
    <p role="status" title={detail} className="online wrap-anywhere">
      {text}
    </p>
  );
}
