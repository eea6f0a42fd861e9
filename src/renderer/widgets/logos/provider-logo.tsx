/*
 * Draws the logo of an outside service in a square of the given size. ProviderLogo hands the
 * service's own picture to Picture, with BuiltInLogo as the fallback. That one looks the id up
 * among the known marks and passes it on to InitialsFallback when there is none. A custom server
 * is shown either as a plug in place of the logo or as a small plug badge on its corner.
 */
import { Plug } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  type SimpleIcon,
  siAirtable,
  siAsana,
  siDiscord,
  siFigma,
  siGithub,
  siGitlab,
  siGmail,
  siGooglecalendar,
  siGoogledocs,
  siGoogledrive,
  siGooglesheets,
  siHubspot,
  siJira,
  siLinear,
  siNotion,
  siPosthog,
  siReddit,
  siSentry,
  siStripe,
  siTrello,
  siX,
} from 'simple-icons';
import { Picture } from '../../kit/picture';
import { cn } from '../../lib/cn';

interface Mark {
  path: string;
  fill: string;
}

/** Marks that are black or nearly so wear the colour of the text. */
const DARK = new Set(['000000', '181717', '362D59']);
/**
 * The hex values of simple-icons carry no "#", so they are compared with DARK as they are and get
 * the sign only when used as a fill.
 */
const brand = ({ path, hex }: SimpleIcon): Mark => ({ path, fill: DARK.has(hex) ? 'currentColor' : `#${hex}` });

/**
 * Keyed by provider id in lower case, and the lookup is exact. The type promises a Mark for every
 * string, yet an id that isn't listed gives undefined, which BuiltInLogo checks for.
 */
const MARKS: Record<string, Mark> = {
  airtable: brand(siAirtable),
  asana: brand(siAsana),
  discord: brand(siDiscord),
  figma: brand(siFigma),
  github: brand(siGithub),
  gitlab: brand(siGitlab),
  gmail: brand(siGmail),
  googlecalendar: brand(siGooglecalendar),
  googledocs: brand(siGoogledocs),
  googledrive: brand(siGoogledrive),
  googlesheets: brand(siGooglesheets),
  hubspot: brand(siHubspot),
  jira: brand(siJira),
  linear: brand(siLinear),
  notion: brand(siNotion),
  posthog: brand(siPosthog),
  reddit: brand(siReddit),
  sentry: brand(siSentry),
  slack: {
    path: 'M5 15a2.5 2.5 0 1 1-2.5-2.5H5zm1.3 0a2.5 2.5 0 0 1 5 0v6.5a2.5 2.5 0 0 1-5 0zM9 5a2.5 2.5 0 1 1 2.5-2.5V5zm0 1.3a2.5 2.5 0 0 1 0 5H2.5a2.5 2.5 0 0 1 0-5zM19 9a2.5 2.5 0 1 1 2.5 2.5H19zm-1.3 0a2.5 2.5 0 0 1-5 0V2.5a2.5 2.5 0 0 1 5 0zM15 19a2.5 2.5 0 1 1-2.5 2.5V19zm0-1.3a2.5 2.5 0 0 1 0-5h6.5a2.5 2.5 0 0 1 0 5z',
    fill: '#E01E5A',
  },
  stripe: brand(siStripe),
  trello: brand(siTrello),
  x: brand(siX),
};
/**
 * Other ids for a service whose mark is listed above. The values must be keys of MARKS.
 */
const MARK_ALIASES: Record<string, string> = { slackbot: 'slack', google_calendar: 'googlecalendar' };

interface Props {
  /** The provider's id. */
  id: string;
  size?: number;
  className?: string;
  logoUrl?: string | null;
  /** Marks a server that the workspace has added by itself. */
  customBadge?: boolean;
}

/** The logo of an outside service: its own picture, else a mark that we know, else its first letters. */
export function ProviderLogo({ id, size = 28, className, logoUrl, customBadge = false }: Props) {
  const box = { width: size, height: size };
  // The bare id 'custom' stands for no particular service, so it gets the plug and logoUrl is
  // ignored. With the badge on, the same id goes through the normal path below.
  if (id === 'custom' && !customBadge) {
    return (
      <span
        style={box}
        className={cn(
          'flex shrink-0 items-center justify-center rounded-md bg-accent-soft text-accent-text',
          className,
        )}
      >
        <Plug size={size / 2} />
      </span>
    );
  }
  const logo = (
    <Picture
      src={logoUrl}
      loading="lazy"
      style={box}
      className="rounded-md object-contain"
      fallback={<BuiltInLogo id={id} size={size} />}
    />
  );
  return (
    <span style={box} className={cn('relative inline-flex shrink-0', className)}>
      {logo}
      {customBadge && <CustomBadge size={size} />}
    </span>
  );
}

function BuiltInLogo({ id, size }: { id: string; size: number }): ReactNode {
  if (id === 'plain') {
    return (
      <svg width={size} height={size} viewBox="0 0 24 24" aria-hidden>
        <rect width="24" height="24" rx="6" fill="#1A3D2C" />
        <path d="M8 6h5.2a4.4 4.4 0 0 1 0 8.8h-2.4V18H8zm2.8 2.5v3.8H13a1.9 1.9 0 0 0 0-3.8z" fill="#5EE4A4" />
      </svg>
    );
  }
  // 'google_calendar' is first turned into 'googlecalendar'; an id without an alias, such as
  // 'github', is looked up unchanged.
  const mark = MARKS[MARK_ALIASES[id] ?? id];
  if (!mark) return <InitialsFallback id={id} size={size} />;
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" aria-hidden>
      <path d={mark.path} fill={mark.fill} />
    </svg>
  );
}

function InitialsFallback({ id, size }: { id: string; size: number }) {
  // 'my-tool' becomes 'mytool' and shows as "MY", the capitals coming from the class. An id with
  // no Latin letter or digit would leave nothing, so it is used whole.
  const letters = id.replace(/[^a-z\d]/gi, '') || id;
  return (
    <span
      aria-hidden
      style={{ width: size, height: size, fontSize: Math.max(11, Math.round(0.36 * size)) }}
      className="flex items-center justify-center rounded-md border border-line bg-raised leading-none font-medium text-secondary uppercase"
    >
      {letters.slice(0, 2)}
    </span>
  );
}

function CustomBadge({ size }: { size: number }) {
  // The floor keeps the badge legible on small logos: at size 28 the share is 11, so 14 is used;
  // at 48 it is 18.
  const diameter = Math.max(14, Math.round(0.38 * size));
  return (
    <span
      title="Custom MCP"
      style={{ width: diameter, height: diameter }}
      className="absolute -right-1 -bottom-1 flex items-center justify-center rounded-full border border-line bg-raised text-muted"
    >
      <Plug size={0.55 * diameter} strokeWidth={2.25} />
    </span>
  );
}
