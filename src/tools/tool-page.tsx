/*
 * Lays out a tool as a bar for its document, a header and the caller's content, and offers cards
 * and labelled fields to build that content from. None of it holds state: what shows comes in as
 * props.
 */
import type { ReactNode } from 'react'
import '../ui-kit/tool-bar.css'
import './tool-page.css'

interface ToolPageProps {
  /** Which document it is about. */
  document: ReactNode
  eyebrow: string
  title: string
  subtitle: string
  children: ReactNode
}

/** A tool that is a column of cards. */
export function ToolPage({ document, eyebrow, title, subtitle, children }: ToolPageProps) {
  return (
    <div className="kr-tool">
      <div className="kr-tool-bar">{document}</div>
      <div className="kr-tool-page">
        <header>
          <small>{eyebrow}</small>
          <h1>{title}</h1>
          <p>{subtitle}</p>
        </header>
        {children}
      </div>
    </div>
  )
}

interface ToolCardProps {
  title: ReactNode
  description?: ReactNode
  /** Beside the title. */
  actions?: ReactNode
  children: ReactNode
}

/**
 * Its heading is an h2, one level below the h1 of the page it is meant to stand in.
 */
export function ToolCard({ title, description, actions, children }: ToolCardProps) {
  return (
    <section className="kr-tool-card">
      <header>
        <h2>{title}</h2>
        {actions}
        {description && <p>{description}</p>}
      </header>
      {children}
    </section>
  )
}

/**
 * The label wraps the control, so no `id` has to tie them together. Pass one control: a label
 * belongs to the first one inside it.
 */
export function ToolField({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the caller's control stands in it
    <label className="kr-tool-field">
      <span>{label}</span>
      {children}
    </label>
  )
}
