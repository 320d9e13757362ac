#pragma once
// The templates behind commands.h: they read a handler's parameters and write its result.
#include "libs/shell/commands.h"

namespace sorvek {

// One command that is being run.
struct Command::Call {
    Shell& shell;
    Command const& command;
    std::optional<std::string> const& arguments;
    std::string const& window;

    std::string failure {}; // Of the first parameter that can't be had; the later ones are not looked at.
    std::size_t next_argument = 0;
    std::optional<Reading<Json>> parsed {};

    // The value of the next argument. Null if it is missing; says so in `failure` unless it may be.
    Json const* next_value(bool may_be_missing);
    void refuse_argument(ReadError const&);
    void refuse_state(std::string_view key);
};

namespace detail {
    template<typename T>
    struct CommandParameter {
        static constexpr bool is_argument = true;
        using Value = T;
        static T take(Command::Call& call)
        {
            if (!call.failure.empty())
                return {};
            auto const* const value = call.next_value(is_optional<T>);
            if (!value)
                return {};
            auto read = read_json<T>(*value);
            if (!read) {
                call.refuse_argument(read.error());
                return {};
            }
            return std::move(*read);
        }
    };
    template<>
    struct CommandParameter<Shell&> {
        static constexpr bool is_argument = false;
        using Value = Shell&;
        static Shell& take(Command::Call& call) { return call.shell; }
    };
    template<>
    struct CommandParameter<CallingWindow> {
        static constexpr bool is_argument = false;
        using Value = CallingWindow;
        static CallingWindow take(Command::Call& call) { return { call.window }; }
    };
    template<typename T>
    struct CommandParameter<State<T>> {
        static_assert(!state_key<T>.empty(), "give the type its state_key");
        static constexpr bool is_argument = false;
        using Value = State<T>;
        static State<T> take(Command::Call& call)
        {
            if (!call.failure.empty())
                return {};
            State<T> state { call.shell.find<T>() };
            if (!state.object)
                call.refuse_state(state_key<T>);
            return state;
        }
    };

    template<typename T>
    struct CommandResult {
        static constexpr auto form = Command::ResultForm::Value;
        using Value = T;
        static CommandReply reply(T const& value) { return json_text(value); }
    };
    template<typename T>
    struct CommandResult<Result<T>> {
        static constexpr auto form = Command::ResultForm::Fallible;
        using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;
        static CommandReply reply(Result<T> const& result)
        {
            if (!result)
                return std::unexpected(result.error().full_text());
            if constexpr (std::is_void_v<T>)
                return "null";
            else
                return json_text(*result);
        }
    };
    template<>
    struct CommandResult<void> {
        static constexpr auto form = Command::ResultForm::Nothing;
        using Value = std::monostate;
    };

    // One for each signature, not for each command.
    template<typename R, typename... Parameters>
    CommandReply run_command(Command::Call& call, void (*erased)())
    {
        // The braces make it read the parameters in their order.
        std::tuple<typename CommandParameter<Parameters>::Value...> parameters { CommandParameter<Parameters>::take(
            call)... };
        if (!call.failure.empty())
            return std::unexpected(std::move(call.failure));
        auto const handler = reinterpret_cast<R (*)(Parameters...)>(erased);
        if constexpr (std::is_void_v<R>) {
            std::apply(handler, std::move(parameters));
            return "null";
        } else {
            return CommandResult<R>::reply(std::apply(handler, std::move(parameters)));
        }
    }

    template<std::size_t names, typename R, typename... Parameters>
    Command make_command(std::string_view name, std::string_view documentation, bool is_task,
        Command::Argument const* arguments, R (*handler)(Parameters...))
    {
        static_assert((0 + ... + CommandParameter<Parameters>::is_argument) == names,
            "each argument of the handler needs one name");
        Command command {
            .name = name,
            .documentation = documentation,
            .is_task = is_task,
            .argument_count = names,
            .result_form = CommandResult<R>::form,
            .result = &type_of<typename CommandResult<R>::Value>,
            .handler = reinterpret_cast<void (*)()>(handler),
            .run = &run_command<R, Parameters...>,
        };
        [[maybe_unused]] std::size_t next = 0;
        [[maybe_unused]] auto const add = [&]<typename T>(std::type_identity<T>) {
            if constexpr (CommandParameter<T>::is_argument) {
                command.all_arguments[next] = arguments[next];
                command.all_arguments[next++].type = &type_of<T>;
            }
        };
        (add(std::type_identity<Parameters> {}), ...);
        return command;
    }

    struct NoNames { };
}

template<std::size_t names>
inline Command command(
    std::string_view name, std::string_view documentation, Command::Argument const (&arguments)[names], auto handler)
{
    return detail::make_command<names>(name, documentation, false, arguments, +handler);
}
inline Command command(std::string_view name, std::string_view documentation, detail::NoNames, auto handler)
{
    return detail::make_command<0>(name, documentation, false, nullptr, +handler);
}
template<std::size_t names>
inline Command task(
    std::string_view name, std::string_view documentation, Command::Argument const (&arguments)[names], auto handler)
{
    return detail::make_command<names>(name, documentation, true, arguments, +handler);
}
inline Command task(std::string_view name, std::string_view documentation, detail::NoNames, auto handler)
{
    return detail::make_command<0>(name, documentation, true, nullptr, +handler);
}

}
