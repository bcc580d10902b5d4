// The lexer of all five dialects. The build puts definitions before it: the tokens and words of a dialect, and switches for what only some
// dialects support. It finds a token in any text, so there are no errors here.

#ifndef ESCAPES
#define ESCAPES false
#endif
#define LONGEST_WORD 32

static inline void next(TSLexer *lexer) { lexer->advance(lexer, false); }

static bool is_blank(int32_t c) {
    if (c < 0x80) return c == ' ' || (c >= '\t' && c <= '\r');
    return c == 0xa0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200a) || c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f || c == 0x3000 || c == 0xfeff;
}

static bool is_line_end(int32_t c) { return c == '\n' || c == '\r'; }
static bool is_digit(int32_t c) { return c >= '0' && c <= '9'; }

static bool is_one_of(int32_t c, const char *characters) {
    for (; *characters; characters++) {
        if (c == *characters) return true;
    }
    return false;
}

static bool begins_word(int32_t c) {
    return ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_' || (c >= 0x80 && !is_blank(c)) || is_one_of(c, NAME_STARTS);
}

static bool is_in_word(int32_t c) { return begins_word(c) || is_digit(c) || c == '$' || is_one_of(c, NAME_PARTS); }

static inline void skip_on_line(TSLexer *lexer) {
    while (is_blank(lexer->lookahead) && !is_line_end(lexer->lookahead)) next(lexer);
}

/** Skips the white space before a token. Returns whether it contains a line end. */
static bool skip_blanks(TSLexer *lexer) {
    bool has_line_end = false;
    while (is_blank(lexer->lookahead)) {
        has_line_end |= is_line_end(lexer->lookahead);
        lexer->advance(lexer, true);
    }
    return has_line_end;
}

// A mark is a text that ends everything before it: the tag of a dollar-quoted body, or the delimiter that a script has set. The library
// saves it with the tokens and restores it before it asks for the next one.
#ifdef TOKEN_CLOSE_MARK
#define LONGEST_MARK 64
static int32_t mark[LONGEST_MARK];
static unsigned mark_length;

static unsigned save_mark(void *scanner, char *buffer) {
    for (unsigned i = 0; i < mark_length * sizeof *mark; i++) buffer[i] = ((char *)mark)[i];
    return mark_length * sizeof *mark;
}

static void restore_mark(void *scanner, const char *buffer, unsigned length) {
    for (unsigned i = 0; i < length; i++) ((char *)mark)[i] = buffer[i];
    mark_length = length / sizeof *mark;
}

/** Reads past the mark. The token ends before it, unless its end is set already. */
static bool reaches_mark(TSLexer *lexer, bool has_end) {
    if (mark_length == 0 || lexer->lookahead != mark[0]) return false;
    if (!has_end) lexer->mark_end(lexer);
    for (unsigned i = 0; i < mark_length; i++) {
        if (lexer->lookahead != mark[i]) return false;
        next(lexer);
    }
    return true;
}
#else
#define reaches_mark(lexer, has_end) false
#endif

#ifdef BODIES
#define reaches_end_of_body reaches_mark
#else
#define reaches_end_of_body(lexer, has_end) false
#endif

/** Reads a string after its opening quote. An unclosed string ends with its line, since it is hardly meant to include the rest of the script. */
static void read_string(TSLexer *lexer, int32_t quote, bool escapes) {
    bool has_end = false;
    while (!lexer->eof(lexer)) {
        if (reaches_end_of_body(lexer, has_end)) return;
        int32_t c = lexer->lookahead;
        if (is_line_end(c) && !has_end) {
            lexer->mark_end(lexer);
            has_end = true;
        }
        next(lexer);
        if (escapes && c == '\\') {
            next(lexer);
        } else if (c == quote) {
            if (lexer->lookahead != quote) {
                lexer->mark_end(lexer);
                return;
            }
            next(lexer);
        }
    }
    if (!has_end) lexer->mark_end(lexer);
}

/** Reads a name after its opening quote. Names contain no line ends. */
static void read_quoted_name(TSLexer *lexer, int32_t quote) {
    while (!lexer->eof(lexer) && !is_line_end(lexer->lookahead)) {
        if (reaches_end_of_body(lexer, false)) return;
        bool is_quote = lexer->lookahead == quote;
        next(lexer);
        if (is_quote) {
            if (lexer->lookahead != quote) break;
            next(lexer);
        }
    }
    lexer->mark_end(lexer);
}

static void read_line_comment(TSLexer *lexer) {
    while (!lexer->eof(lexer) && !is_line_end(lexer->lookahead)) {
        if (reaches_end_of_body(lexer, false)) return;
        next(lexer);
    }
    lexer->mark_end(lexer);
}

static void read_block_comment(TSLexer *lexer) {
    for (unsigned depth = 1; depth > 0 && !lexer->eof(lexer);) {
        if (reaches_end_of_body(lexer, false)) return;
        int32_t c = lexer->lookahead;
        next(lexer);
        if (c == '*' && lexer->lookahead == '/') {
            next(lexer);
            depth--;
#ifdef NESTED_COMMENTS
        } else if (c == '/' && lexer->lookahead == '*') {
            next(lexer);
            depth++;
#endif
        }
    }
    lexer->mark_end(lexer);
}

static void read_number(TSLexer *lexer) {
    int32_t last = 0;
    bool is_hex = false;
    while (is_digit(lexer->lookahead) || begins_word(lexer->lookahead) || lexer->lookahead == '.' || (is_one_of(lexer->lookahead, "+-") && (last | 32) == 'e' && !is_hex)) {
        if (lexer->lookahead == '.') {
            lexer->mark_end(lexer);
            next(lexer);
            // Two dots are a range.
            if (lexer->lookahead == '.') return;
            last = '.';
            continue;
        }
        last = lexer->lookahead;
        is_hex |= (last | 32) == 'x';
        next(lexer);
    }
    lexer->mark_end(lexer);
}

/** The index of a word in a sorted list, or -1. */
static int find_word(const char *word, unsigned length, const char *text, const uint16_t *starts, int count) {
    int low = 0;
    for (int high = count - 1; low <= high;) {
        int middle = (low + high) / 2;
        const char *other = text + starts[middle];
        unsigned i = 0;
        while (i < length && word[i] == other[i]) i++;
        if (i == length && other[i] == ' ') return middle;
        if (i < length && word[i] > other[i]) low = middle + 1;
        else high = middle - 1;
    }
    return -1;
}

#ifdef Q_QUOTES
static void read_q_quoted(TSLexer *lexer) {
    int32_t quote = lexer->lookahead;
    int32_t close = quote == '[' ? ']' : quote == '{' ? '}' : quote == '(' ? ')' : quote == '<' ? '>' : quote;
    while (!lexer->eof(lexer)) {
        next(lexer);
        if (lexer->lookahead == close) {
            while (lexer->lookahead == close) next(lexer);
            if (lexer->lookahead == '\'') {
                next(lexer);
                break;
            }
        }
    }
    lexer->mark_end(lexer);
}
#endif

#if defined TOKEN_GO || defined TOKEN_RUN
/** Whether the rest of the line is empty or a comment. */
static bool ends_line(TSLexer *lexer) {
    skip_on_line(lexer);
    if (lexer->lookahead == '-') {
        next(lexer);
        return lexer->lookahead == '-';
    }
    return lexer->eof(lexer) || is_line_end(lexer->lookahead);
}
#endif

#ifdef TOKEN_GO
/** Reads the rest of the line after GO, which can only be a count. */
static bool is_separator(TSLexer *lexer) {
    lexer->mark_end(lexer);
    skip_on_line(lexer);
    if (is_digit(lexer->lookahead)) {
        while (is_digit(lexer->lookahead)) next(lexer);
        lexer->mark_end(lexer);
    }
    return ends_line(lexer);
}
#endif

static TSSymbol read_word(TSLexer *lexer, bool is_first) {
    char word[LONGEST_WORD + 1];
    unsigned length = 0;
    bool is_long = false;
    while (is_in_word(lexer->lookahead)) {
        int32_t c = lexer->lookahead;
        if (reaches_mark(lexer, false)) goto read;
        is_long |= c >= 0x80 || c == '$' || length == LONGEST_WORD;
        if (!is_long) word[length++] = c >= 'a' && c <= 'z' ? c - 32 : c;
        if (c == lexer->lookahead) next(lexer);
    }
    lexer->mark_end(lexer);
    if (lexer->lookahead == '\'' && !is_long) {
        char kind = word[length - 1];
#ifdef Q_QUOTES
        if (kind == 'Q' && (length == 1 || (length == 2 && word[0] == 'N'))) {
            next(lexer);
            read_q_quoted(lexer);
            return TOKEN_STRING;
        }
#endif
        if (length == 1 && is_one_of(kind, "NBXE")) {
            next(lexer);
            read_string(lexer, '\'', ESCAPES || kind == 'E');
            return TOKEN_STRING;
        }
    }
read:
    // Part of a longer name is always a name, even if it is spelled like a keyword.
    if (is_long || lexer->lookahead == '.') return TOKEN_NAME;
#ifdef REMARKS
    word[length] = 0;
    bool is_remark = is_first && (is_blank(lexer->lookahead) || lexer->eof(lexer)) && word[0] == 'R' && word[1] == 'E' && word[2] == 'M' && (length == 3 || (length == 6 && word[3] == 'A' && word[4] == 'R' && word[5] == 'K'));
    if (is_remark) {
        read_line_comment(lexer);
        return TOKEN_COMMENT;
    }
#endif
    int number = find_word(word, length, word_text, word_starts, WORD_COUNT);
    TSSymbol token = number < 0 ? TOKEN_NAME : is_first ? line_word_tokens[number] : word_tokens[number];
#ifdef TOKEN_GO
    if (token == TOKEN_GO) return is_first && is_separator(lexer) ? TOKEN_GO : TOKEN_NAME;
#endif
    bool is_function = lexer->lookahead == '(' && find_word(word, length, function_text, function_starts, FUNCTION_COUNT) >= 0;
    return is_function ? TOKEN_FUNCTION : token;
}

#ifdef BODIES
/** Reads `$tag$` into `tag` and returns its length, or 0 if this is something else. */
static unsigned read_tag(TSLexer *lexer, int32_t *tag) {
    unsigned length = 0;
    do {
        tag[length++] = lexer->lookahead;
        next(lexer);
    } while (length < LONGEST_MARK - 1 && lexer->lookahead != '$' && is_in_word(lexer->lookahead) && !(length == 1 && is_digit(lexer->lookahead)));
    if (lexer->lookahead != '$') return 0;
    tag[length++] = '$';
    next(lexer);
    return length;
}

static TSSymbol read_dollar(TSLexer *lexer) {
    int32_t tag[LONGEST_MARK];
    unsigned length = read_tag(lexer, tag);
    if (length == 0) {
        while (is_in_word(lexer->lookahead)) next(lexer);
        return TOKEN_VARIABLE;
    }
    for (unsigned matched = 0; matched < length && !lexer->eof(lexer);) {
        if (lexer->lookahead == tag[matched]) matched++;
        else matched = lexer->lookahead == '$';
        next(lexer);
    }
    return TOKEN_STRING;
}
#endif

/** Reads the rest after a punctuation character, which is a token by itself unless it begins a longer one. */
static TSSymbol read_sign(TSLexer *lexer, int32_t sign, bool is_first) {
    lexer->mark_end(lexer);
    int32_t behind = lexer->lookahead;
#ifdef MONEY
    if (sign == '$' && is_digit(behind)) {
        read_number(lexer);
        return TOKEN_NUMBER;
    }
#endif
    if (is_one_of(sign, VARIABLE_SIGNS) && (is_in_word(behind) || behind == sign)) {
        while (lexer->lookahead == sign) next(lexer);
        if (!is_in_word(lexer->lookahead)) return TOKEN_OPERATOR;
        while (is_in_word(lexer->lookahead)) next(lexer);
        lexer->mark_end(lexer);
        return TOKEN_VARIABLE;
    }
    switch (sign) {
        case '(': return TOKEN_OPEN;
        case ')': return TOKEN_CLOSE;
        case ';': return TOKEN_SEMICOLON;
        case ',': return TOKEN_COMMA;
        case '.':
            if (is_digit(behind)) {
                read_number(lexer);
                return TOKEN_NUMBER;
            }
            // After a dot, every word is a name.
            while (lexer->lookahead == '.') next(lexer);
            while (is_in_word(lexer->lookahead)) next(lexer);
            lexer->mark_end(lexer);
            return TOKEN_DOT;
        case '-':
            if (behind != '-') break;
            next(lexer);
#ifdef DASHES_NEED_BLANK
            if (!is_blank(lexer->lookahead) && !lexer->eof(lexer)) break;
#endif
            read_line_comment(lexer);
            return TOKEN_COMMENT;
#ifdef HASH_COMMENTS
        case '#':
            read_line_comment(lexer);
            return TOKEN_COMMENT;
#endif
        case '/':
            if (behind == '*') {
                next(lexer);
                read_block_comment(lexer);
                return TOKEN_COMMENT;
            }
#ifdef TOKEN_RUN
            if (is_first && ends_line(lexer)) return TOKEN_RUN;
#endif
            break;
#ifdef TOKEN_LABEL
        case '<':
            if (behind != '<') break;
            next(lexer);
            while (is_in_word(lexer->lookahead) || is_blank(lexer->lookahead)) next(lexer);
            if (lexer->lookahead != '>') break;
            next(lexer);
            if (lexer->lookahead != '>') break;
            next(lexer);
            lexer->mark_end(lexer);
            return TOKEN_LABEL;
#endif
    }
    return TOKEN_OPERATOR;
}

static TSSymbol read_any(TSLexer *lexer, bool is_first) {
    int32_t c = lexer->lookahead;
    if (lexer->eof(lexer)) return ts_builtin_sym_end;
    if (begins_word(c)) return read_word(lexer, is_first);
    if (is_digit(c)) {
        read_number(lexer);
        return TOKEN_NUMBER;
    }
#ifdef BODIES
    if (c == '$') return read_dollar(lexer);
#endif
    next(lexer);
    if (c == '\'' || is_one_of(c, STRING_QUOTES)) {
        read_string(lexer, c, ESCAPES);
        return TOKEN_STRING;
    }
    if (is_one_of(c, NAME_QUOTES)) {
        read_quoted_name(lexer, c == '[' ? ']' : c);
        return TOKEN_NAME;
    }
    return read_sign(lexer, c, is_first);
}

static bool read_token(TSLexer *lexer, TSStateId state) {
    bool is_first = skip_blanks(lexer) || state == TEXT_START;
    lexer->result_symbol = read_any(lexer, is_first);
    return true;
}

#ifdef BODIES
static bool read_mark(void *scanner, TSLexer *lexer, const bool *valid) {
    skip_blanks(lexer);
    if (lexer->lookahead != '$') return false;
    if (mark_length > 0) {
        lexer->result_symbol = SCANNED_CLOSE_MARK;
        if (!reaches_mark(lexer, true)) return false;
        mark_length = 0;
        return true;
    }
    int32_t tag[LONGEST_MARK];
    unsigned length = valid[SCANNED_OPEN_MARK] ? read_tag(lexer, tag) : 0;
    for (unsigned i = 0; i < length; i++) mark[i] = tag[i];
    mark_length = length;
    lexer->result_symbol = SCANNED_OPEN_MARK;
    return length > 0;
}
#elif defined TOKEN_DELIMITER
/** Finds the delimiter that the script has set, and the command that sets it: DELIMITER // */
static bool read_mark(void *scanner, TSLexer *lexer, const bool *valid) {
    // At the start of the text, no mark can have been set yet.
    bool is_first = skip_blanks(lexer) || !valid[SCANNED_CLOSE_MARK];
    if (mark_length > 0 && lexer->lookahead == mark[0]) {
        lexer->result_symbol = SCANNED_CLOSE_MARK;
        return reaches_mark(lexer, true);
    }
    for (const char *letter = "delimiter"; *letter; letter++) {
        if ((lexer->lookahead | 32) != *letter) return false;
        next(lexer);
    }
    if (!is_blank(lexer->lookahead) || !is_first) return false;
    skip_on_line(lexer);
    for (mark_length = 0; mark_length < LONGEST_MARK && !is_blank(lexer->lookahead) && !lexer->eof(lexer); mark_length++) {
        mark[mark_length] = lexer->lookahead;
        next(lexer);
    }
    // The semicolon is a token of its own.
    if (mark_length == 1 && mark[0] == ';') mark_length = 0;
    lexer->result_symbol = SCANNED_DELIMITER;
    return true;
}
#endif
