/** What the tabs share. All that models have written is shown as plain text. */
import { ChevronDown, ChevronRight, type LucideIcon, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { type BridgeError, Centered, codedText, LoadingLines, Problem } from '../kit/index.ts';
import { useText } from './texts.ts';

export interface Scope {
  workspaceId: string;
  missionId: string | undefined;
}

export function Tile({ label, value }: { label: string; value: string | number }) {
  return (
    <div className="card content-between gap-0.5">
      <dt className="label">{label}</dt>
      <dd className="num ink text-18">{value}</dd>
    </div>
  );
}
export const TILES = 'grid grid-cols-2 gap-2 sm:grid-cols-3 lg:grid-cols-4';

export function WarningBox({ title, text }: { title: string; text: string }) {
  return (
    <div className="banner banner-warn items-start rounded-8 py-3" role="alert">
      <TriangleAlert className="icon mt-0.5" />
      <div className="grow">
        <strong>{title}</strong>
        <p className="wrap-anywhere text-muted">{text}</p>
      </div>
    </div>
  );
}

export function UnavailableState() {
  const t = useText();
  return (
    <div className="mx-auto grid h-full max-w-lg content-center p-6">
      <WarningBox title={t('contextEngine.unavailableTitle')} text={t('contextEngine.unavailableHint')} />
    </div>
  );
}

interface RecordsProps<T> {
  data: T[] | null;
  error: BridgeError | null;
  /** Stands, with its icon, in place of an empty list. */
  empty: string;
  icon: LucideIcon;
  children: (records: T[]) => ReactNode;
}

/** A list, or why there is none. */
export function Records<T>({ data, error, empty, icon: Icon, children }: RecordsProps<T>) {
  if (error) return <Problem className="p-4">{codedText(error)}</Problem>;
  if (!data) return <LoadingLines className="p-4" />;
  return data.length > 0 ? children(data) : <Centered icon={<Icon className="icon" />} title={empty} />;
}

interface TableProps {
  /** The first columns hold words, the others figures. */
  words: string[];
  figures: string[];
  minWidth: number;
  children: ReactNode;
}

export function Table({ words, figures, minWidth, children }: TableProps) {
  return (
    <div className="overflow-x-auto">
      <table className="table whitespace-nowrap [&_tr>:first-child]:pl-4 [&_tr>:last-child]:pr-4" style={{ minWidth }}>
        <thead>
          <tr>
            {[...words, ...figures].map((head, place) => (
              <th key={head} scope="col" className={place < words.length ? '' : 'text-right'}>
                {head}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>{children}</tbody>
      </table>
    </div>
  );
}

/** The cell of the column that takes the width which the others leave. */
export function TitleCell({ title, badge }: { title: string; badge?: ReactNode }) {
  return (
    <td className="w-full max-w-0">
      <span className="row">
        {badge}
        <span className="cut ink" title={title}>
          {title}
        </span>
      </span>
    </td>
  );
}

interface EntriesProps<T> {
  entries: T[];
  head: (entry: T) => ReactNode;
  details: (entry: T) => ReactNode;
}

/** Rows of which one at a time is open. */
export function Entries<T extends { id: string }>({ entries, head, details }: EntriesProps<T>) {
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <ul>
      {entries.map((entry) => {
        const isOpen = entry.id === openId;
        const Chevron = isOpen ? ChevronDown : ChevronRight;
        return (
          <li key={entry.id} className="border-b border-line">
            <button
              type="button"
              className="row h-9 w-full px-4 -outline-offset-2 hover:bg-raised"
              aria-expanded={isOpen}
              onClick={() => setOpenId(isOpen ? null : entry.id)}
            >
              <Chevron className="icon dim" />
              {head(entry)}
            </button>
            {isOpen && <div className="grid grid-cols-1 gap-2 px-4 pt-1 pb-4">{details(entry)}</div>}
          </li>
        );
      })}
    </ul>
  );
}

export function LongText({ text }: { text: string }) {
  return (
    <pre className="mono max-h-96 overflow-y-auto rounded-8 bg-raised p-3 wrap-anywhere whitespace-pre-wrap">
      {text}
    </pre>
  );
}
